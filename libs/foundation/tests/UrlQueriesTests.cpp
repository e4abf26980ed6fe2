#include "libs/foundation/UrlQueries.h"

#include <gtest/gtest.h>

namespace vela {

TEST(UrlQueries, ReadsWhatOthersWrite) {
    const auto components = queryComponents(QUrl("scheme://host?a=1&b&c=%20&d=x+y&e=f=g&a=2"));
    EXPECT_EQ(components, (QMap<QString, QString>{{"a", "2"}, {"c", " "}, {"d", "x+y"}, {"e", "f=g"}}));
    EXPECT_TRUE(queryComponents(QUrl("scheme://host")).isEmpty());
}

// An argument must not become others, whatever it holds.
TEST(UrlQueries, ArgumentsComeBackAsTheyWere) {
    const QVariantMap arguments{{"url", QUrl("https://nemba.example/a?b=c&d=e%20f#g")},
                                {"text", "1+1=2 & 100% Ärger?"},
                                {"k&e=y", "v"},
                                {"number", 42}};
    const QString url = URLWithScheme("velacast2", "openShow", arguments);
    EXPECT_EQ(commandOfURL(url), "openShow");
    EXPECT_EQ(queryComponents(QUrl(url)), (QMap<QString, QString>{{"url", "https://nemba.example/a?b=c&d=e%20f#g"},
                                                                  {"text", "1+1=2 & 100% Ärger?"},
                                                                  {"k&e=y", "v"},
                                                                  {"number", "42"}}));
    EXPECT_EQ(commandOfURL(URLWithScheme("velacast2", "quit", {})), "quit");
    EXPECT_EQ(commandOfURL("velacast2://quit"), QString());
    EXPECT_EQ(commandOfURL("quit?a=b"), QString());
}

} // namespace vela
