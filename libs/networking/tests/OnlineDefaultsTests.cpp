#include "libs/networking/NMOnlineDefaults.h"
#include "platform/data/PropertyList.h"
#include "platform/testing/LocalServer.h"
#include "platform/testing/Testing.h"
#include "platform/ui/Desktop.h"

#include <QAction>
#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace vela;
using vela::testing::LocalServer;

namespace {

QByteArray plist(const QVariant& root) {
    return *writePropertyList(root, PropertyListFormat::Xml);
}

// The three places, filled as a test wants them.
struct Fixture {
    Fixture(const QVariantMap& builtIn, const std::optional<QVariantMap>& local, QByteArray answer)
        : answer(std::move(answer)),
          places{folder.filePath("app.xml"), folder.filePath("support/app.xml"),
                 QUrl(server.url("/app.xml?Version=7"))} {
        EXPECT_TRUE(writePropertyListFile(places.builtInFile, builtIn));
        QDir(folder.path()).mkdir("support");
        EXPECT_TRUE(!local || writePropertyListFile(places.localFile, *local));
    }
    Ref<NMOnlineDefaults> load() const {
        auto defaults = make<NMOnlineDefaults>(places);
        defaults->waitForDownload(Seconds(10));
        return defaults;
    }
    std::optional<QVariantMap> localCopy() const {
        auto read = readDictionaryFile(places.localFile);
        return read ? std::optional(*read) : std::nullopt;
    }

    QTemporaryDir folder;
    QByteArray answer;
    LocalServer server{
        [this](const LocalServer::Request&, LocalServer::Client& client) { client.answer(200, answer); }};
    NMOnlineDefaults::Places places;
};

} // namespace

TEST(OnlineDefaults, TheServerGoesOverTheLocalCopyAndThatOverTheBuiltInOne) {
    using Map = QVariantMap;
    const Map builtIn{{"a", "built-in"}, {"b", "built-in"}, {"c", "built-in"}};
    const Map nested{{"only", true}};
    struct {
        std::optional<Map> local;
        QByteArray answer;
        Map expected;
        std::optional<Map> localAfter;
        bool isOnline;
    } cases[] = {
        {Map{{"b", "local"}, {"d", 1}},
         plist(Map{{"c", nested}}),
         {{"a", "built-in"}, {"b", "local"}, {"c", nested}, {"d", 1}},
         Map{{"a", "built-in"}, {"b", "local"}, {"c", nested}, {"d", 1}},
         true},
        {std::nullopt, plist(Map{{"a", "built-in"}}), builtIn, builtIn, true},
        {Map{{"b", "local"}},
         plist(Map{{"b", "local"}}),
         {{"a", "built-in"}, {"b", "local"}, {"c", "built-in"}},
         Map{{"b", "local"}},
         true},
        {std::nullopt, plist(QVariantList{1}), builtIn, std::nullopt, false},
        {std::nullopt, "<html>Not found</html>", builtIn, std::nullopt, false},
        {std::nullopt, "", builtIn, std::nullopt, false},
    };
    for (auto& [local, answer, expected, localAfter, isOnline] : cases) {
        Fixture fixture(builtIn, local, answer);
        auto defaults = fixture.load();
        for (auto& key : {"a", "b", "c", "d"})
            EXPECT_EQ(defaults->objectForKey(key), expected.value(key)) << key << answer.constData();
        EXPECT_EQ(fixture.localCopy(), localAfter) << answer.constData();
        EXPECT_EQ(defaults->isOnline(), isOnline);
        EXPECT_TRUE(defaults->isLoaded());
        EXPECT_EQ(defaults->connectedHost(), isOnline ? "127.0.0.1" : "");
        EXPECT_EQ(fixture.server.requests().value(0).target, "/app.xml?Version=7");
    }
}

TEST(OnlineDefaults, AsksAgainOnlyAfterAVainAttempt) {
    Fixture fixture({}, std::nullopt, "nonsense");
    auto defaults = fixture.load();
    fixture.answer = plist(QVariantMap{{"a", "new"}});
    defaults->reloadIfNeeded();
    defaults->waitForDownload(Seconds(10));
    EXPECT_EQ(defaults->objectForKey("a"), "new");
    defaults->reloadIfNeeded();
    defaults->waitForDownload(Seconds(10));
    EXPECT_EQ(fixture.server.requests().size(), 2);
}

TEST(OnlineDefaults, ReadsAreTypedAndKnowLocales) {
    Fixture fixture({{"page", "https://a.example/b"}, {"number", 5}, {"list", QVariantList{1}}, {"on", true}}, {}, "");
    auto defaults = fixture.load();
    EXPECT_EQ(defaults->URLForKey("page"), QUrl("https://a.example/b"));
    EXPECT_TRUE(defaults->URLForKey("number").isEmpty());
    EXPECT_EQ(defaults->arrayForKey("list"), QVariantList{1});
    EXPECT_TRUE(defaults->arrayForKey("page").isEmpty());
    EXPECT_TRUE(defaults->boolForKey("on"));
    EXPECT_FALSE(defaults->boolForKey("none"));
    defaults->setLocaleDefaults({QVariantMap{{"LocaleName", "de_DE"}, {"number", 6}}});
    EXPECT_EQ(defaults->objectForKey("number", "de_DE"), 6);
    EXPECT_EQ(defaults->objectForKey("number", "fr_FR"), 5);
    EXPECT_EQ(defaults->objectForKey("page", "de_DE"), "https://a.example/b");
}

TEST(OnlineDefaults, OpensWebPagesAndNothingElse) {
    QString opened;
    setDesktopAnswerer([&](const QString&, const QStringList& what) { return opened += what.join(' '), true; });
    Fixture fixture({{"page", "https://a.example/b"}, {"file", "file:///bin/sh"}, {"command", "velacast2://api/x"}}, {},
                    "");
    auto defaults = fixture.load();
    for (auto& key : {"page", "file", "command"}) defaults->openURLForKey(key);
    EXPECT_EQ(std::exchange(opened, {}), "https://a.example/b");

    QObject menu;
    EXPECT_EQ(defaults->menuItemForURLKey("none", &menu), nullptr);
    auto* item = defaults->menuItemForURLKey("page", &menu);
    ASSERT_TRUE(item);
    EXPECT_EQ(item->text(), "page");
    item->trigger();
    EXPECT_EQ(std::exchange(opened, {}), "https://a.example/b");

    fixture.answer = plist(QVariantMap{{"page", "https://a.example/moved"}});
    defaults->reloadIfNeeded();
    defaults->waitForDownload(Seconds(10));
    item->trigger();
    EXPECT_EQ(opened, "https://a.example/moved");
    setDesktopAnswerer({});
}
