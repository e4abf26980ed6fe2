#include "libs/networking/NMHTTPFormPost.h"
#include "libs/networking/WebAddresses.h"
#include "platform/net/HttpClient.h"
#include "platform/testing/LocalServer.h"

#include <gtest/gtest.h>

using namespace vela;
using vela::testing::LocalServer;

TEST(FormPost, EscapesValues) {
    struct {
        QVariantMap dictionary;
        const char* text;
    } cases[] = {{{{"k", "a b&c"}}, "k=a%20b%26c"},
                 {{{"a&b", "x=y+?"}, {"n", 1.5}, {"yes", true}}, "a+b=x%3Dy%2B%3F&n=1.5&yes=1"},
                 {{{"u", "\xC3\xA4-._~"}}, "u=%C3%A4-._~"},
                 {{}, ""}};
    for (auto& [dictionary, text] : cases)
        EXPECT_EQ(NMHTTPFormPost::escapedParameterStringForDictionary(dictionary).toStdString(), text);
}

TEST(FormPost, SendsTheFormAndKeepsWhatArrived) {
    LocalServer server([](const LocalServer::Request& request, LocalServer::Client& client) {
        if (request.target == "/cut")
            client.write("HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhalf");
        else
            client.answer(500, "thanks");
    });
    NMHTTPFormPost post{.url = server.url("/form"), .parameterDict = {{"a", "1"}}};
    EXPECT_EQ(post.submitForm(), "thanks");
    EXPECT_FALSE(post.error);
    auto request = server.requests().value(0);
    EXPECT_EQ(request.method + request.body, "POSTa=1");
    EXPECT_EQ(request.headers["content-type"], "application/x-www-form-urlencoded; charset: UTF-8");

    post.url = server.url("/cut");
    EXPECT_EQ(post.submitForm(), "half");
    EXPECT_EQ(post.error.code(), UrlErrorNetworkConnectionLost);

    post.parameterDict = {};
    EXPECT_TRUE(post.submitForm().isNull());
    EXPECT_FALSE(post.error);
    EXPECT_EQ(server.requests().size(), 2);
}

TEST(WebAddresses, TellWhatCanBeReached) {
    struct {
        const char* url;
        bool isReachable;
    } cases[] = {
        {"file:///tmp", true}, {"http://127.0.0.1:1/", true}, {"http://no-such-host.invalid/", false}, {"x", false}};
    for (auto& [url, isReachable] : cases) EXPECT_EQ(isHostReachable(QUrl(url)), isReachable) << url;
    EXPECT_TRUE(isNetworkConnectionUp(QUrl("http://127.0.0.1/")));
    EXPECT_FALSE(isNetworkConnectionUp(QUrl()));
}
