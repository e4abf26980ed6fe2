#include "libs/accounts/signin/PendingSignIn.h"
#include "libs/accounts/testproviders/AccountsTest.h"
#include "libs/accounts/web/WebServices.h"
#include "platform/data/Files.h"
#include "platform/data/Folders.h"
#include "platform/threads/MainThread.h"

#include <QDirIterator>
#include <gmock/gmock.h>

namespace vela::testing {

using ::testing::HasSubstr;

struct SignIn : AccountsTest {
    Ref<PendingSignIn> begin(NMWebServiceProvider provider) {
        server(provider);
        return *PendingSignIn::begin(newAccount(provider), [this](const QString& code) { codes.append(code); });
    }
    static bool post(const QString& address) {
        return NotificationCenter::shared()
            .post(NMAccountURLEventNotification, nullptr, {{"URL", QUrl(address)}})
            .userInfo["handled"]
            .toBool();
    }
    QStringList codes;
};

TEST_F(SignIn, AddsTheAccountAndKeepsItOverARestart) {
    signIn(facebook);
    bool wasAddedBefore = false;
    const Token token =
        NotificationCenter::shared().observe(traitsOf(youtube).accountDidChangeNotificationString, [&](Notification&) {
            if (isMainThread()) wasAddedBefore = manager.accounts.at(0)->serviceType() == youtube;
        });
    const auto account = signIn(youtube);
    ASSERT_TRUE(account);
    EXPECT_TRUE(wasAddedBefore);
    EXPECT_EQ(visit(server(youtube).redirectURI()), 0) << "the port is closed";

    restart();
    const auto restored = manager.accountFor(account->uuid());
    ASSERT_TRUE(restored);
    EXPECT_NE(restored, account);
    EXPECT_EQ(restored->dictionary(), account->dictionary());
    EXPECT_EQ(restored->userName(), "Ann");
    EXPECT_TRUE(restored->refreshToken().contains("refresh"));
    settle();
    EXPECT_EQ(manager.accounts.size(), 2);
    EXPECT_TRUE(manager.areAllAccountsValid());
    EXPECT_TRUE(errors().isEmpty());

    for (QDirIterator files(applicationSupportFolder() + "/../..", QDir::Files | QDir::Hidden,
                            QDirIterator::Subdirectories);
         files.hasNext();) {
        const QString path = files.next();
        const bool holdsSecret = readFile(path).valueOr({}).contains(LocalProvider::secretMark.toUtf8());
        EXPECT_EQ(holdsSecret, path.endsWith("WebServices.json")) << path.toStdString();
    }
}

TEST_F(SignIn, AForgedRedirectChangesNothing) {
    const auto pending = begin(youtube);
    const QString state = PendingSignIn::state(), address = server(youtube).redirectURI();
    EXPECT_EQ(state.size(), 32);
    EXPECT_EQ(visit(address + "?code=evil"), 400);
    EXPECT_EQ(visit(address + "?code=evil&state=" + state.chopped(1)), 400);
    EXPECT_EQ(visit(address + "/x?code=evil&state=" + state), 404);
    EXPECT_FALSE(post("velacast2://nmaccounts/youtube/oauth/redirect?code=evil&state="));
    EXPECT_FALSE(post("velacast2://nmaccounts/twitch/oauth/redirect?code=evil&state=" + state));
    EXPECT_TRUE(pending->isPending());

    const QString genuine = "velacast2://nmaccounts/youtube/oauth/redirect?code=4%2Fa+b%26&state=" + state;
    EXPECT_TRUE(post(genuine));
    EXPECT_FALSE(post(genuine));
    EXPECT_EQ(codes, QStringList{"4/a+b&"});
    EXPECT_TRUE(PendingSignIn::state().isEmpty());
}

TEST_F(SignIn, KnowsAServiceByWordOrTitle) {
    const std::pair<NMWebServiceProvider, QString> cases[] = {
        {screen9, "screen9"}, {screen9, "Quickchannel"}, {nembaConnect, "nembaconnect"}, {boxCast, "velacast/boxcast"}};
    for (const auto& [provider, word] : cases) {
        const auto pending = begin(provider);
        const QString state = provider == screen9 ? "&state=" + PendingSignIn::state() : "";
        EXPECT_TRUE(post("velacast2://nmaccounts/" + word + "/oauth?code=1" + state)) << word.toStdString();
    }
}

TEST_F(SignIn, EndsWithTheNextOneAndWithItsOwner) {
    auto first = begin(youtube);
    const QString firstState = PendingSignIn::state();
    auto second = begin(youtube);
    EXPECT_FALSE(first->isPending());
    first.reset();
    EXPECT_FALSE(PendingSignIn::state().isEmpty());
    EXPECT_EQ(visit(server(youtube).redirectURI() + "?code=1&state=" + firstState), 400);
    second.reset();
    EXPECT_EQ(visit(server(youtube).redirectURI()), 0);
}

TEST_F(SignIn, NoPageBringsAnAccountByAPicture) {
    const auto pending = begin(youtube);
    const QString address = server(youtube).redirectURI() + "?code=evil&state=" + PendingSignIn::state();
    EXPECT_EQ(visit(address, {{"Sec-Fetch-Dest", "image"}}), 403);
    EXPECT_TRUE(pending->isPending());
}

TEST_F(SignIn, DoesNotBeginWhenAnotherProgramHasThePort) {
    const LocalServer other([](const auto&, auto&) {});
    ASSERT_TRUE(writeFileAtomically(WebServices::shared().path(),
                                    R"({"zoom": {"redirectURI": ")" + other.url("/back").toUtf8() + "\"}}"));
    WebServices::shared().load();
    const auto pending = PendingSignIn::begin(newAccount(zoom), [](const QString&) {});
    EXPECT_EQ(pending.error().localizedDescription(),
              QString("Port %1 is in use, so velaCast cannot receive the sign-in.").arg(other.port()));
    EXPECT_TRUE(PendingSignIn::state().isEmpty());
}

TEST_F(SignIn, ANewOneOfAKnownUserRenewsTheStoredAccount) {
    for (const auto provider : {youtube, twitch, facebook, vimeo, zoom}) {
        SCOPED_TRACE(traitsOf(provider).word.toStdString());
        const auto stored = signIn(provider);
        const QString before = stored->accessToken();
        stored->isTokenValid = false;
        stored->contact = NMAccount::Contact::Silent;
        clearNotifications();
        if (provider == youtube) server(provider).setUser({.name = "Renamed"});
        authorize(newAccount(provider));
        settle();
        EXPECT_EQ(manager.accountsFor(provider), QList{stored});
        EXPECT_NE(stored->accessToken(), before);
        EXPECT_TRUE(stored->isTokenValid);
        EXPECT_EQ(stored->contact(), NMAccount::Contact::Answered);
        EXPECT_GT(count(traitsOf(provider).accountDidChangeNotificationString), 0) << "who uses it goes on";
        EXPECT_EQ(errors(), QList<QVariantMap>());
    }
}

TEST_F(SignIn, ANewOneRenewsAlsoAnAccountThatIsKnownOnlyByName) {
    const auto ann = signIn(facebook);
    const QString before = ann->accessToken();
    ann->identifier = QString();
    authorize(newAccount(facebook));
    settle();
    EXPECT_EQ(manager.accountsFor(facebook), QList{ann});
    EXPECT_NE(ann->accessToken(), before);
}

// Facebook's tokens are filed by name.
TEST_F(SignIn, ANamesakeDoesNotTakeAnAccountOver) {
    const auto ann = signIn(facebook);
    const QString token = ann->accessToken();
    server(facebook).setUser({.id = "2"});
    authorize(newAccount(facebook));
    settle();
    EXPECT_EQ(manager.accountsFor(facebook).size(), 1);
    EXPECT_EQ(ann->accessToken(), token);
    EXPECT_EQ(errors(), (QList<QVariantMap>{{{"Facebook(Ann) error.", 98}}}));
}

TEST_F(SignIn, ARefusalOfTheSignInPageIsToldInItsWords) {
    const auto pending = begin(twitch);
    EXPECT_EQ(visit(server(twitch).redirectURI() +
                    "?error=invalid_scope&error_description=invalid+scope+requested%3A+%27<b>x%27&state=" +
                    PendingSignIn::state()),
              200);
    ASSERT_TRUE(spinUntil([&] { return !pending->isPending(); }, 30000));
    EXPECT_EQ(codes, QStringList{""});
    ASSERT_EQ(errors().size(), 1);
    EXPECT_EQ(errors()[0][ErrorFailureReasonKey], "invalid scope requested: 'x'");
    EXPECT_THAT(errors()[0][ErrorRecoverySuggestionKey].toString().toStdString(), HasSubstr("WebServices.json"));
}

TEST_F(SignIn, ABrokenAnswerEndsInOneMessageAndNoAccount) {
    const std::pair<NMWebServiceProvider, QString> steps[] = {{youtube, "/o/oauth2/token"},
                                                              {youtube, "/youtube/v3/channels"},
                                                              {facebook, "/v8.0/oauth/access_token"},
                                                              {facebook, "/v8.0/me"},
                                                              {twitch, "/oauth2/token"},
                                                              {twitch, "/helix/users"},
                                                              {nembaConnect, "/oauth/token"},
                                                              {nembaConnect, "/oauth/validateToken/"},
                                                              {zoom, "/oauth/token"},
                                                              {vimeo, "/oauth/access_token"},
                                                              {boxCast, "/oauth2/token"},
                                                              {boxCast, "/account"},
                                                              {screen9, "/oauth2/token"},
                                                              {screen9, "/access"},
                                                              {periscope, "/v1/oauth/token"},
                                                              {instagram, "/oauth/access_token"},
                                                              {instagram, "/access_token"},
                                                              {instagram, "/1001"},
                                                              {twitter, "/oauth/access_token"},
                                                              {twitter, "/1.1/account/verify_credentials.json"}};
    for (const auto& [provider, path] : steps)
        for (const auto& [name, reply] : LocalProvider::brokenReplies()) {
            SCOPED_TRACE((path + ": " + name).toStdString());
            clearNotifications();
            server(provider).answerNext(path, reply);
            authorize(newAccount(provider));
            settle();
            EXPECT_EQ(errors().size(), 1);
            EXPECT_TRUE(manager.accounts.isEmpty());
        }
}

TEST_F(SignIn, TheUsersFileSetsServicesUp) {
    WebServices& services = WebServices::shared();
    ASSERT_TRUE(writeFileAtomically(services.path(), R"({
        "youtube": {"clientID": " id ", "clientSecret": "s3cr3t", "scope": ""},
        "twitch": {"clientID": "id", "clientSecret": "s3cr3t", "hosts": {"api": "http://example.org"}},
        "zoom": {"clientID": "id", "hosts": {"api": "http://[::1]:5000/"}},
        "periscope": {"clientID": "id", "clientSecret": "s3cr3t"}})"));
    QFile::setPermissions(services.path(), QFile::ReadOwner | QFile::WriteOwner | QFile::ReadOther);
    services.load();
    EXPECT_FALSE(QFile::permissions(services.path()) & QFile::ReadOther);
    EXPECT_EQ(services.credentials(youtube).clientID, "id");
    EXPECT_EQ(services.credentials(youtube).redirectURI, "http://localhost:8990/nmaccounts/youtube/oauth/redirect");
    EXPECT_EQ(services.scope(youtube, "usual"), "");
    EXPECT_EQ(services.scope(twitch, "usual"), "usual");
    EXPECT_EQ(NMAccountConstants::Zoom::apiBaseUrl(), "http://[::1]:5000/");
    EXPECT_EQ(NMAccountConstants::Zoom::baseUrl(), "https://zoom.us/");
    EXPECT_TRUE(services.host(twitch, "api").isNull()) << "tokens don't travel in the clear";
    for (const ProviderTraits& traits : allProviders())
        EXPECT_EQ(newAccount(traits.provider)->isServiceSetUp(), traits.provider == youtube)
            << traits.word.toStdString();
    EXPECT_THAT(setUpInstructions(twitch).toStdString(), HasSubstr("The host \"api\" of \"twitch\""));
    EXPECT_THAT(setUpInstructions(twitter).toStdString(), HasSubstr("of your own there. Enter"));

    ASSERT_TRUE(writeFileAtomically(services.path(), R"({"youtube": {"clientSecret": s3cr3t)"));
    services.load();
    EXPECT_FALSE(services.problem().isEmpty());
    EXPECT_FALSE(services.problem().contains("s3cr3t"));
    EXPECT_TRUE(services.createFileIfMissing());
    EXPECT_TRUE(readFile(services.path())->contains("s3cr3t"));
}

} // namespace vela::testing
