#include "platform/web/WebAddress.h"

#include <QSysInfo>
#include <gtest/gtest.h>

namespace vela {
namespace {

TEST(WebAddress, OfTheWebLeadsNeitherToThisMachineNorToFiles) {
    const QString own = "http://" + QSysInfo::machineHostName();
    const struct {
        QString address;
        bool isOfTheWeb;
    } cases[] = {{"https://example.com/a", true},
                 {"wss://example.com", true},
                 {"http://192.0.2.1:8989/", true},
                 {"data:text/html,x", true},
                 {"about:blank", true},
                 {"file:///etc/passwd", false},
                 {"FILE:///etc/passwd", false},
                 {"view-source:file:///a", false},
                 {"chrome://gpu", false},
                 {"javascript:alert(1)", false},
                 {"http://localhost/", false},
                 {"http://LOCALHOST./", false},
                 {"http://a.localhost:1/", false},
                 {"http://127.0.0.1/", false},
                 {"http://127.9.9.9/", false},
                 {"http://0.0.0.0:8989/", false},
                 {"http://[::1]/", false},
                 {"http://[::]/", false},
                 {"ws://[::ffff:127.0.0.1]/", false},
                 {own + ":8989", false},
                 {own + ".local", false},
                 {"", false}};
    for (const auto& [address, expected] : cases) EXPECT_EQ(isOfTheWeb(QUrl(address)), expected) << qPrintable(address);
}

// Whoever asks about an address and then opens it without its login must have asked about that one.
TEST(WebAddress, LosesItsLoginAndLeadsToTheSamePlace) {
    const struct {
        const char *typed, *expected;
    } cases[] = {{"https://ada:p%40ss@example.com/a?b=c#d", "https://example.com/a?b=c#d"},
                 {" ada@localhost:8080/clock ", "http://localhost:8080/clock"},
                 {"ada@example.com", "https://example.com"},
                 {"ada:p%40ss@example.com/a", "https://example.com/a"},
                 {"ada:80@localhost:8080", "http://localhost:8080"},
                 {"http://ada:80@localhost:8080", "http://localhost:8080"},
                 {"https://ada@example.com/a%20", "https://example.com/a%20"},
                 {"x@file:///etc/passwd", "http://file///etc/passwd"},
                 {"x@http://127.0.0.1:8989/a", "http://http//127.0.0.1:8989/a"},
                 {"x@view-source:file:///a", "x@view-source:file:///a"}, // none, with such a port
                 {"ada@my host/a", "ada@my host/a"},
                 {"file://x@/etc/passwd", "file:///etc/passwd"},
                 {"@file:///etc/passwd", "@file:///etc/passwd"},
                 {" example.com/b@c ", " example.com/b@c "},
                 {"data:text/html,a@b", "data:text/html,a@b"},
                 {"", ""}};
    for (const auto& [typed, expected] : cases) {
        const QString bare = withoutLogin(typed);
        EXPECT_EQ(bare, expected);
        EXPECT_EQ(webAddressFromText(bare).adjusted(QUrl::RemoveUserInfo),
                  webAddressFromText(typed).adjusted(QUrl::RemoveUserInfo));
    }
}

} // namespace
} // namespace vela
