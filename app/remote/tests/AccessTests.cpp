#include "RemoteTest.h"
#include "app/core/layers/HYVideoLayerSetting.h"
#include "platform/composition/OutsideCalls.h"
#include "platform/composition/PlugInHost.h"
#include "platform/data/Bundle.h"
#include "platform/data/UserDefaults.h"
#include "platform/data/tests/Vault.h"
#include "platform/testing/LocalServer.h"
#include "platform/threads/HostClock.h"
#include "platform/ui/Desktop.h"

namespace vela::testing {
namespace {

using Access = RemoteTest;

const QByteArray HashOfAbc = "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad";

TEST_F(Access, APasswordGuardsEveryRoad) {
    const QString L = postLayer("lowerthirds");
    HYHTTPSecurityProvider::shared().password = "abc";
    for (const QString& path : {D, L + "/setLive", D + "/picture", D + "/data-store/a", D + "/none", QString("/mcp"),
                                QString("/api/v1/layertypes"), QString("/api/v1/socket")})
        EXPECT_EQ(jsonText(get(path)["errors"]),
                  R"([{"description":"Please check your login data","status":"401","title":"Not Authorized"}])");
    const struct {
        QString query;
        HttpHeaders headers;
        int status;
    } cases[] = {{"?pw=abc", {{"Origin", "http://other.example"}, {"Host", "other.example"}}, 200},
                 {"?pwSHA256=" + HashOfAbc, {}, 200},
                 {"", {{"X-VelaCast-Password-SHA256", HashOfAbc}}, 200},
                 {"?pw=wrong", {{"X-VelaCast-Password", "abc"}}, 200},
                 {"?pw=abc", {{"X-VelaCast-Password", "ab"}}, 401},
                 {"?pw=&pwSHA256=" + HashOfAbc, {}, 401},
                 {"?pwSHA256=" + HashOfAbc.toUpper(), {}, 401}};
    for (const auto& [query, headers, status] : cases) {
        const Reply reply = ask("GET", D + query, {}, headers);
        EXPECT_EQ(reply.status, status) << qPrintable(query);
        EXPECT_EQ(reply.headers.value("Access-Control-Allow-Origin"), "*");
    }
    EXPECT_EQ(ask("OPTIONS", L, {}, {{"Access-Control-Request-Method", "PATCH"}})
                  .headers.value("Access-Control-Allow-Methods"),
              "PATCH");
    EXPECT_FALSE(Listener().isOpen);
    EXPECT_TRUE(Listener({{"X-VelaCast-Password", "abc"}}).isOpen);

    const auto layer = show->layers->layers().first();
    const QString url = "velacast2://" + L.mid(1) + "/setLive";
    server->handleURL(url);
    EXPECT_FALSE(layer->requestedSetting());
    server->setEnabled(false);
    server->handleURL(url + "?pw=abc");
    EXPECT_FALSE(layer->requestedSetting());
    server->setEnabled(true);
    server->handleURL(url + "?pw=abc");
    EXPECT_TRUE(layer->requestedSetting());
}

TEST_F(Access, WithoutAPasswordOtherPagesLearnNothing) {
    const QString list = "/api/v1/documents";
    const QByteArray own = httpUrlForEndpoint("/").chopped(1).toLatin1();
    const struct {
        QByteArray method;
        QString path;
        HttpHeaders headers;
        int status;
    } cases[] = {{"PATCH", D, {{"Origin", own}}, 200},
                 {"PATCH", D, {{"Origin", "http://127.0.0.1:1"}}, 403},
                 {"PATCH", D, {{"Origin", "null"}}, 403},
                 {"OPTIONS", D, {{"Origin", "http://other.example"}}, 403},
                 {"GET", D, {{"Origin", "http://other.example"}}, 403},
                 {"GET", D, {{"Referer", "http://other.example/a"}}, 403},
                 {"GET", D, {{"Sec-Fetch-Site", "cross-site"}}, 403},
                 {"GET", D, {{"Referer", own + "/"}, {"Sec-Fetch-Site", "same-origin"}}, 200},
                 {"GET", "/", {{"Sec-Fetch-Site", "cross-site"}}, 200},
                 {"GET", "/%6Dcp/", {{"Origin", "http://other.example"}}, 403},
                 {"GET", list + '/', {{"Host", "other.example:8989"}}, 403},
                 {"GET", list, {{"Host", "127.0.0.1.other.example"}}, 403},
                 {"POST", "/mcp", {{"Host", "other.example"}}, 403},
                 {"GET", D + "/layers", {{"Host", "other.example"}}, 403},
                 {"GET", list, {{"Host", "Studio.local:8989"}}, 200},
                 {"GET", list, {{"Host", "studio"}}, 200},
                 {"GET", list, {{"Host", "[::ffff:192.0.2.1]:8989"}}, 200}};
    for (const auto& [method, path, headers, status] : cases) {
        const Reply reply = ask(method, path, method == "PATCH" ? "{}" : "", headers);
        EXPECT_EQ(reply.status, status) << qPrintable(path) << ' ' << headers.begin()->value.data();
        EXPECT_FALSE(reply.headers.contains("Access-Control-Allow-Origin"));
    }
    EXPECT_FALSE(Listener({{"Origin", "http://other.example"}}).isOpen);
}

TEST_F(Access, HasAPasswordFromTheFirstTimeOn) {
    auto& security = HYHTTPSecurityProvider::shared();
    server->setEnabled(false);
    UserDefaults::standard().remove(HYHTTPServerEnabledKey);
    server->setEnabled(true);
    const QString password = security.password;
    EXPECT_GE(password.size(), 12);
    EXPECT_EQ(get(D).status, 401);
    EXPECT_TRUE(HYHTTPServer::withPassword(server->baseURL()).toString().endsWith("#/?pw=" + password));

    security.password = QString(); // the user has it removed, and that stays so
    server->setEnabled(false);
    server->setEnabled(true);
    EXPECT_EQ(get(D).status, 200);
}

// As a launch does, so in a process that has not asked for the password yet.
TEST(AccessDeathTest, APasswordInTheDefaultsCountsFromTheLaunch) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto launch = [] {
        alarm(300);
        UserDefaults::standard().setValue("HYHTTPServerPassword", "from the defaults");
        UserDefaults::standard().setValue(HYHTTPServerEnabledKey, true);
        const bool isRunning = HYHTTPServer::shared().isRunning;
        _exit(isRunning && HYHTTPSecurityProvider::shared().plainPasswordIsValid("from the defaults") ? 0 : 1);
    };
    EXPECT_EXIT(launch(), ::testing::ExitedWithCode(0), "");
}

// The password of the first time is made up a moment later, when what is stored has been read.
TEST(AccessDeathTest, WhoAllowsAccessAndOpensIsNotAskedForAPassword) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto allowAndOpen = [] {
        alarm(300);
        QString opened;
        setDesktopAnswerer([&](const QString&, const QStringList& what) {
            opened = what.value(0);
            return true;
        });
        HYHTTPServer::shared().setEnabled(true);
        HYHTTPSecurityProvider::shared().waitUntilRead();
        const bool isShut = HYHTTPSecurityProvider::shared().isProtected();
        HYHTTPServer::openInBrowser(HYHTTPServer::shared().baseURL());
        const bool getsIn = opened.contains("?ticket=");
        const bool hasPassword = spinUntil([] { return HYHTTPSecurityProvider::shared().hasPassword(); });
        _exit(isShut && getsIn && hasPassword ? 0 : 1);
    };
    EXPECT_EXIT(allowAndOpen(), ::testing::ExitedWithCode(0), "");
}

// As at the start of a computer whose key ring is locked: phones that had the password go on trying.
TEST(AccessDeathTest, APasswordThatIsNotKnownHereIsNotCalledWrong) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto launch = [] {
        alarm(300);
        UserDefaults::standard().setValue("HYHTTPServerHasPassword", true);
        UserDefaults::standard().setValue(HYHTTPServerEnabledKey, true);
        const bool isRunning = HYHTTPServer::shared().isRunning;
        _exit(isRunning && RemoteTest::get("/api/v1/documents?pw=abc").status == 503 ? 0 : 1);
    };
    EXPECT_EXIT(launch(), ::testing::ExitedWithCode(0), "");
}

TEST_F(Access, GuessingIsSlow) {
    HYHTTPSecurityProvider::shared().password = "guess me";
    for (int i = 0; i < 10; ++i) EXPECT_EQ(get(D + "?pw=wrong").status, 401);
    const double begin = hostSeconds();
    EXPECT_EQ(get(D + "?pw=wrong").status, 401); // from now on one has its turn each second
    EXPECT_EQ(get(D + "?pw=guess%20me").status, 200) << "the right one waits too, or it would be told apart";
    EXPECT_GT(hostSeconds() - begin, 0.9);
    for (int i = 0; i < 20; ++i) EXPECT_EQ(get(D + "?pw=wrong").status, 401);
    EXPECT_EQ(get(D + "?pw=guess%20me").status, 200);
}

// Stands in for the browser, and tells what address it got.
TEST_F(Access, ABrowserIsOpenedWithATicketForOneRequest) {
    QString opened;
    const auto before = setDesktopAnswerer([&](const QString&, const QStringList& what) {
        opened = what.value(0);
        return true;
    });
    EXPECT_TRUE(HYHTTPServer::openInBrowser(server->baseURL()));
    EXPECT_EQ(opened, server->baseURL().toString());
    HYHTTPSecurityProvider::shared().password = "abc";
    EXPECT_TRUE(HYHTTPServer::openInBrowser(server->baseURLForDocument(*show, false)));
    setDesktopAnswerer(before);
    const QString place = opened.section("?ticket=", 0, 0), made = opened.section("?ticket=", 1);
    EXPECT_FALSE(place.contains("abc") || made == "abc" || made.contains(HashOfAbc)); // a ticket may have any letters

    const HttpHeaders ticket{{"X-VelaCast-Ticket", made.toLatin1()}};
    const Reply digest = ask("GET", "/api/v1/password-digest", {}, ticket);
    EXPECT_EQ(digest["digest"], QString(HashOfAbc));
    EXPECT_EQ(ask("GET", "/api/v1/password-digest", {}, ticket).status, 401);
    EXPECT_EQ(ask("GET", D, {}, {{"X-VelaCast-Ticket", ""}}).status, 401);
}

TEST_F(Access, OpensNoFilesAndOwnPagesOnlyWithAPassword) {
    const auto post = [&](const QString& address, const QString& query = {}) {
        return ask("POST", D + "/sources" + query,
                   R"({"source-type": "com.nemba.velaCast.sources.webBrowserSource", "website-url": ")" + address +
                       "\"}");
    };
    const auto open = [&](const QString& address, const QString& query = {}) { return post(address, query).status; };
    EXPECT_EQ(open("file:///etc/passwd"), 403);
    EXPECT_EQ(open("http://localhost:1/"), 403);
    EXPECT_EQ(open("view-source:http://a.example"), 403);
    EXPECT_EQ(open("http://x@localhost:1/"), 403);
    // To a server of the name "file" or "http", which is nobody's here.
    EXPECT_EQ(post("x@file:///etc/passwd").attribute("website-url"), R"("http://file///etc/passwd")");
    EXPECT_EQ(post("x@http://localhost:1/").attribute("website-url"), R"("http://http//localhost:1/")");
    HYHTTPSecurityProvider::shared().password = "abc";
    EXPECT_EQ(open("file:///etc/passwd", "?pw=abc"), 403);
    EXPECT_NE(open("http://localhost:1/", "?pw=abc"), 403);
}

TEST_F(Access, ArgumentsThatCanWriteFilesNeedAPassword) {
    const QString type = R"({"source-type": "com.nemba.velaCast.sources.ffmpegSource")",
                  arguments = R"("arguments": "-i a b"})";
    EXPECT_EQ(ask("POST", D + "/sources", type + ',' + arguments).status, 403);
    const QString source = ask("POST", D + "/sources", type + '}').self();
    EXPECT_EQ(ask("PATCH", source, '{' + arguments).status, 403);
    HYHTTPSecurityProvider::shared().password = "abc";
    EXPECT_EQ(ask("PATCH", source + "?pw=abc", '{' + arguments).attribute("arguments"), "\"-i a b\"");
}

TEST_F(Access, AutomationHasThePasswordForOurServerAloneAndNotByOpeningAShow) {
    ASSERT_TRUE(PlugInHost::shared().load(Bundle::main().plugInsPath() + "/Automation.plugin"));
    const LocalServer other([](const auto&, auto& client) { client.answer(204); });
    const auto target = addLayer(*show, "lowerthirds");
    auto& templates = HYLayerTemplateRepository::sharedLayerTemplateRepository();
    const auto kind = templates.layerTemplate("com.nemba.velacast.layer.automation");
    const auto automation = [&](const QString& addresses) {
        const auto layer = show->layers->insertLayerTemplate(kind, 0);
        layer->editSetting()->setValue(addresses, "hyGroup_When_it_goes_on_air__On_TypeMultiline");
        return layer;
    };
    const auto passFrames = [&] {
        const uint64_t last = show->programRenderingEngine->totalFrameCount() + 10;
        return eventually([&] { return show->programRenderingEngine->totalFrameCount() > last; });
    };

    const auto offAir = automation(other.url("/unasked"));
    offAir->editSetting()->scheduleSignalForInputKey("hyGroup_Test__Now_TypeSignal");
    QVariantMap stored = offAir->dictionaryRepresentation();
    stored["liveSetting"] = offAir->editSetting()->identifier();
    stored.remove("identifier");
    show->layers->loadLayersFromArray({stored});
    EXPECT_EQ(show->layers->layers().last()->liveState(), HYLiveState::Live);
    ASSERT_TRUE(passFrames());
    kind->isFromDocument = true;
    offAir->toggleActiveState();
    ASSERT_TRUE(eventually([&] { return offAir->liveSetting() != nullptr; }) && passFrames());
    offAir->toggleActiveState();
    ASSERT_TRUE(eventually([&] { return !offAir->liveSetting(); }) && passFrames());
    kind->isFromDocument = false;

    HYHTTPSecurityProvider::shared().password = "abc";
    automation(apiEndpointForLayer(show->identifier(), target->identifier) + "/setLive\n" + other.url("/asked"))
        ->toggleActiveState();
    ASSERT_TRUE(eventually([&] { return !other.requests().isEmpty(); }));
    EXPECT_TRUE(target->requestedSetting());
    EXPECT_EQ(other.requests().first().target, "/asked");
    EXPECT_FALSE(other.requests().first().headers.values().contains(HashOfAbc));
}

TEST_F(Access, PicturesOfACompositionFromElsewhereChangeNothing) {
    const QString L = postLayer("lowerthirds");
    const HttpHeaders mark{{OutsideCalls::OnlyPictures, "1"}};
    for (const QString& path :
         {L + "/setLive", L + "/signals/picture", L + "?update={}", D + "/setLive", QString("/mcp")})
        EXPECT_EQ(ask("GET", path, {}, mark).status, 403) << qPrintable(path);
    EXPECT_FALSE(show->layers->layers().first()->requestedSetting());
    EXPECT_EQ(ask("PUT", D + "/data-store/logo", "x", {}).status / 100, 2);
    EXPECT_EQ(ask("GET", D + "/data-store/logo", {}, mark).status, 200);
    EXPECT_NE(ask("GET", D + "/picture", {}, mark).status, 403); // the show may not have one yet
}

TEST(Password, KeepsTheDoorShutWhileItCannotBeRead) {
    Vault& vault = Vault::locked();
    vault.kept = "abc";
    const auto security = make<HYHTTPSecurityProvider>(vault);
    ASSERT_TRUE(RemoteTest::eventually([&] { return bool(security->storageFailure()); }));
    EXPECT_TRUE(security->isProtected());
    EXPECT_FALSE(security->plainPasswordIsValid("") || security->passwordIsValid(""));
    vault.isLocked = false;
    EXPECT_TRUE(RemoteTest::eventually([&] { return security->retry(), security->passwordIsValid(HashOfAbc); }));
    security->password = "";
    security->synchronize();
    EXPECT_FALSE(security->isProtected() || vault.kept);
}

TEST(Password, KeepsTheDoorShutWhenItIsLost) {
    Vault& vault = Vault::locked();
    vault.isLocked = false;
    UserDefaults::standard().setValue("HYHTTPServerHasPassword", true);
    const auto security = make<HYHTTPSecurityProvider>(vault);
    ASSERT_TRUE(RemoteTest::eventually([&] { return bool(security->storageFailure()); }));
    security->retry();
    security->waitUntilRead();
    EXPECT_TRUE(security->isProtected() && !security->isOpen());
    security->password = "";
    security->synchronize();
    EXPECT_FALSE(security->isProtected());
    EXPECT_FALSE(UserDefaults::standard().boolValue("HYHTTPServerHasPassword"));
}

TEST(Password, IsMadeUpBehindALockedKeyRingUnlessOneIsThere) {
    for (const bool isThere : {false, true}) {
        Vault& vault = Vault::locked();
        if (isThere) vault.kept = "abc";
        UserDefaults::standard().setValue("HYHTTPServerHasPassword", isThere);
        const auto security = make<HYHTTPSecurityProvider>(vault);
        security->makeUpPassword();
        ASSERT_TRUE(
            RemoteTest::eventually([&] { return security->storageFailure() && isThere != security->hasPassword(); }));
        vault.isLocked = false;
        EXPECT_TRUE(RemoteTest::eventually([&] { return security->retry(), security->hasPassword(); }));
        security->synchronize();
        EXPECT_EQ(vault.kept, security->password().toUtf8());
        EXPECT_EQ(security->passwordIsValid(HashOfAbc), isThere);
        security->password = "";
        security->synchronize();
    }
}

TEST(Password, LeavesTheDefaultsOnlyWhenItIsStored) {
    Vault& vault = Vault::locked();
    UserDefaults::standard().setValue("HYHTTPServerPassword", "abc");
    const auto security = make<HYHTTPSecurityProvider>(vault);
    security->synchronize();
    EXPECT_TRUE(security->plainPasswordIsValid("abc"));
    EXPECT_TRUE(UserDefaults::standard().isStored("HYHTTPServerPassword"));
    vault.isLocked = false;
    security->synchronize();
    EXPECT_EQ(vault.kept, "abc");
    EXPECT_FALSE(UserDefaults::standard().isStored("HYHTTPServerPassword"));
    security->password = ""; // other tests have none
    security->synchronize();
}

} // namespace
} // namespace vela::testing
