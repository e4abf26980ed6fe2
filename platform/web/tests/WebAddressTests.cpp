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

} // namespace
} // namespace vela
