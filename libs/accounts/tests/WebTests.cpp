#include "libs/accounts/AccountErrors.h"
#include "libs/accounts/web/OAuth1.h"
#include "libs/accounts/web/Printable.h"

#include <gtest/gtest.h>

namespace vela {

// The example of the OAuth Core 1.0 document, appendix A.5.
TEST(OAuth1, SignsThePublishedExample) {
    const QUrl inQuery("http://Photos.example.net:80/photos?size=original&file=vacation.jpg");
    const auto header = [](const HttpRequest& request) {
        return signedRequest(request, {"dpf43f3p2l4k3l03", "kd94hf93k423kf44"},
                             OAuth1Token{"nnch734d00sl2jdk", "pfkkdhi9sl3r4s00"}, {"kllo9940pd9333jh", 1191242096})
            .headers.value("Authorization");
    };
    EXPECT_TRUE(header({.url = inQuery}).endsWith(R"(oauth_signature="tR3%2BTy81lMeYAr%2FFid0kMTYa%2FWM%3D")"));
    EXPECT_EQ(header({.url = QUrl("http://photos.example.net/photos?size=original"), .body = "file=vacation%2Ejpg"}),
              header({.url = inQuery}));
    EXPECT_EQ(header({.url = inQuery, .headers = {{"Content-Type", "application/json"}}, .body = "{}"}),
              header({.url = inQuery}));
}

TEST(OAuth1, ReadsATokenFromAnAnswer) {
    EXPECT_EQ(OAuth1Token::fromAnswer("oauth_token=k&oauth_token_secret=a%2B%2F&x\n"), (OAuth1Token{"k", "a+/"}));
    EXPECT_FALSE(OAuth1Token::fromAnswer("<html>Error</html>"));
}

TEST(Printable, HidesSecretsAndKeepsTheRest) {
    const char* bodies[] = {
        R"({"error": "shown", "access_token": "XXX", "user": [{"clientSecret": "XXX", "code": "XXX", "stream_key": "XXX"}]})",
        R"({"paging": {"next": "https://shown.example/media?after=1&t=XXX"}, "ingest": "rtmps://host/rtmp/XXX"})",
        R"([{"body": "{\"name\": \"shown\", \"access_token\": \"XXX\"}"}])",
        R"({"a": "shown", "url": "https:\/\/host\/x?t=XXX", "refresh_token": "XXX)",
        "shown=1&oauth_token=XXX&oauth_token_secret=XXX",
        "<p>shown: Bearer XXXXXXXXXXXXXXXX at https://ann:XXX@host/</p>",
    };
    for (const char* body : bodies) {
        const QString line = printableBody(body);
        EXPECT_TRUE(line.contains("shown") && !line.contains("XXX")) << line.toStdString();
    }
    EXPECT_TRUE(printableBody(R"({"error": {"code": 190}})").contains("190"));
    EXPECT_LE(printableBody(QByteArray(1 << 20, 'a')).size(), 4000);
}

TEST(AccountErrors, FacebooksNumbersBecomeGraphsCodes) {
    using namespace NMAccountErrorEnumConverter;
    EXPECT_EQ(errorCodeToErrorDictionary(500)->value(errorCodeKey), 102);
    EXPECT_EQ(networkRequestError(NMWebServiceProvider::vimeo, 500).code(), 500);
    EXPECT_FALSE(errorCodeToErrorDictionary(201));
    for (int number : {2500, 190, 505, 400, 704, 803, 1002}) EXPECT_TRUE(checkTokenHasExpiredFor(number)) << number;
    for (int number : {201, 599, 802, 899}) EXPECT_FALSE(checkTokenHasExpiredFor(number)) << number;
}

} // namespace vela
