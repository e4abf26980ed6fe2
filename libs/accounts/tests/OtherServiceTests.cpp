#include "libs/accounts/kinds/NMBoxCastAccount.h"
#include "libs/accounts/kinds/NMPeriscopeAccount.h"
#include "libs/accounts/kinds/NMScreen9Account.h"
#include "libs/accounts/kinds/NMTwitterAccount.h"
#include "libs/accounts/kinds/NMZoomAccount.h"
#include "libs/accounts/services/NMBoxCastNetworkService.h"
#include "libs/accounts/signin/PendingSignIn.h"
#include "libs/accounts/store/NMDataStore.h"
#include "libs/accounts/testproviders/AccountsTest.h"
#include "libs/accounts/testproviders/ProviderPaths.h"
#include "platform/data/UserDefaults.h"

namespace vela::testing {

using Map = QVariantMap;
using Errors = QList<QVariantMap>;

struct Services : AccountsTest {
    template <typename Account> Ref<Account> signInAs() {
        return std::static_pointer_cast<Account>(signIn(Account::provider));
    }
    // What the next start would find, before it checks any token.
    static Map stored(const Ref<NMAccount>& account) {
        return NMDataStore::shared()
            .keychain()
            .objectForKey("accountsData")
            .toMap()
            .value(account->uuidString())
            .toMap();
    }
    static Errors coded(const Ref<NMAccount>& account, int code) { return {{{account->uuidString(), code}}}; }

    struct Renewing {
        NMWebServiceProvider provider;
        QString tokenPath, lookupPath;
        int expiredError;
    };
    // Services that renew when a lookup is refused.
    const QList<Renewing> renewing{{twitch, "/oauth2/token", "/helix/users", 401},
                                   {screen9, "/oauth2/token", "/access", 1001},
                                   {periscope, "/v1/oauth/token", "/v1/me", 703}};
    const Reply refusedLookup = Reply::json(Map{{"error", "AuthExpired"}}, 401);
};

TEST_F(Services, SignInAndStaySignedInOverARestart) {
    const Map email{{"EMAIL", "ann@example.org"}}, id{{"IDENTIFIER", "1001"}};
    const std::pair<NMWebServiceProvider, QList<Map>> cases[] = {
        {twitch, {email}},
        {nembaConnect, {email, id}},
        {zoom, {email, id}},
        {vimeo, {id}},
        {boxCast, {{{"BOXCAST_RTMP", true}}}},
        {screen9, {email, {{"SCREEN9_ACCOUNT_ID", "11"}, {"SCREEN9_ACCOUNT_NAME", "Newsroom"}}}},
        {periscope, {{{"DISPLAY_USERNAME", "Ann Live"}, {"TWITTER_ID", "1001"}, {"TWITTER_USERNAME", "ann"}}}},
        {instagram, {id}},
        {twitter, {}}};
    for (const auto& [provider, groups] : cases) {
        SCOPED_TRACE(getStringKeyFor(provider).toStdString());
        const auto account = signIn(provider);
        ASSERT_TRUE(account);
        EXPECT_EQ(count(provider == twitter ? NMAccountLoginDidFinishNotification
                                            : traitsOf(provider).accountDidChangeNotificationString),
                  1);
        const Map saved = stored(account);
        EXPECT_EQ(saved["USERNAME"], "Ann");
        for (const Map& group : groups)
            for (const auto& [key, value] : group.asKeyValueRange()) EXPECT_EQ(saved[key], value);
    }
    restart();
    settle();
    checkHourly();
    EXPECT_EQ(errors(), Errors());
    EXPECT_EQ(manager.accounts.size(), int(std::size(cases)));
    EXPECT_TRUE(manager.areAllAccountsValid());
    for (const auto& account : manager.accounts()) {
        const QString token = account->readableConfigurationDictionary()["ACCESS_TOKEN"].toString();
        EXPECT_TRUE(server(account->serviceType()).isAuthorized({.token = token}));
        EXPECT_EQ(stored(account), account->dictionary());
    }
}

TEST_F(Services, TheSignInPagesGetTheirQueries) {
    const std::pair<NMWebServiceProvider, QString> cases[] = {
        {youtube, "response_type=code&client_id=4711&redirect_uri=R&scope=https://www.googleapis.com/auth/youtube"
                  "&access_type=offline&state=S&prompt=select_account%20consent"},
        {twitch, "&response_type=code&client_id=4711&redirect_uri=R&scope=user:read:email+channel:read:"
                 "stream_key+channel:manage:broadcast&access_type=offline&force_verify=true&state=S"},
        {nembaConnect, "client_id=4711&redirect_uri=R&response_type=code"},
        {vimeo, "response_type=code&client_id=4711&redirect_uri=R&scope=public%20upload&state=S"},
        {boxCast, "client_id=4711&response_type=code"},
        {screen9, "response_type=code&client_id=4711&redirect_uri=R&state=S&scope=restapi"},
        {periscope, "response_type=code&client_id=4711&redirect_uri=R&state=S"},
        {instagram, "response_type=code&client_id=4711&redirect_uri=R&state=S&scope=user_profile,user_media"}};
    for (const auto& [provider, query] : cases) {
        const auto account = newAccount(provider);
        EXPECT_FALSE(account->networkService()->loginUrl().isValid()) << "not set up";
        const QString redirect = server(provider).redirectURI();
        const auto pending = PendingSignIn::begin(account, [](const QString&) {});
        QString sent = account->networkService()->loginUrl().query(QUrl::FullyEncoded);
        EXPECT_EQ(sent.replace(redirect, "R").replace(PendingSignIn::state(), "S"), query);
    }
}

TEST_F(Services, ARefusedLookupRenewsOnceAndTheSignInGoesOn) {
    for (const auto& [provider, tokenPath, lookupPath, expiredError] : renewing.first(2)) {
        server(provider).answerNext(lookupPath, refusedLookup);
        const auto account = signIn(provider);
        ASSERT_TRUE(account);
        const auto lookups = server(provider).requests(lookupPath);
        ASSERT_EQ(lookups.size(), 2);
        EXPECT_NE(lookups[0].token, lookups[1].token);
        EXPECT_EQ(lookups[1].token, account->accessToken());
        EXPECT_EQ(server(provider).requests(tokenPath).size(), 2);
    }
    EXPECT_EQ(errors(), Errors());
}

TEST_F(Services, AnExpiredTokenIsRenewedUntilThatIsRefused) {
    for (const auto& [provider, tokenPath, lookupPath, expiredError] : renewing) {
        SCOPED_TRACE(getStringKeyFor(provider).toStdString());
        const auto account = signIn(provider);
        for (int hour = 0; hour < 2; ++hour) { // the second needs the refresh token of the first
            server(provider).expireAccessTokens();
            checkHourly();
            EXPECT_EQ(errors(), Errors());
            EXPECT_TRUE(account->isTokenValid);
            EXPECT_TRUE(server(provider).isAuthorized({.token = stored(account)["ACCESS_TOKEN"].toString()}));
        }
        server(provider).expireAccessTokens();
        server(provider).revokeRefreshTokens();
        checkHourly();
        EXPECT_EQ(errors(), coded(account, expiredError));
        EXPECT_FALSE(account->isTokenValid);
        manager.removeAccount(account);
    }
}

TEST_F(Services, ALookupThatIsAlwaysRefusedGivesUp) {
    for (const auto& [provider, tokenPath, lookupPath, expiredError] : renewing) {
        const auto account = signIn(provider);
        server(provider).on("GET", lookupPath, [this](const auto&) { return refusedLookup; });
        checkHourly();
        EXPECT_EQ(server(provider).requests(tokenPath).size(), 2) << "the sign-in and one renewal";
        EXPECT_EQ(errors(), coded(account, expiredError));
        manager.removeAccount(account);
    }
}

TEST_F(Services, ABrokenRenewalCompletesOnceAndLosesNothing) {
    const std::pair<NMWebServiceProvider, QString> cases[] = {{twitch, "/oauth2/token"},
                                                              {zoom, "/oauth/token"},
                                                              {screen9, "/oauth2/token"},
                                                              {periscope, "/v1/oauth/token"},
                                                              {instagram, "/refresh_access_token"}};
    for (const auto& [provider, path] : cases) {
        const auto renewFails = [&](const Ref<NMAccount>& account) {
            clearNotifications();
            const Map before = account->dictionary();
            QList<bool> results;
            account->networkService()->requestAccountAccessTokenRenewal([&](bool is) { results.append(is); });
            settle();
            EXPECT_EQ(results, QList<bool>{false});
            EXPECT_LE(errors().size(), 1);
            EXPECT_EQ(account->dictionary(), before);
        };
        const auto account = signIn(provider);
        for (const auto& [name, reply] : LocalProvider::brokenReplies()) {
            SCOPED_TRACE((getStringKeyFor(provider) + ": " + name).toStdString());
            server(provider).answerNext(path, reply);
            renewFails(account);
        }
        renewFails(newAccount(provider));
    }
}

TEST_F(Services, ABrokenTokenCheckCompletesOnceAndEndsNoSignIn) {
    const std::pair<NMWebServiceProvider, QString> cases[] = {
        {twitch, "/oauth2/validate"}, {boxCast, "/account"}, {periscope, "/v1/me/broadcasts"}};
    for (const auto& [provider, path] : cases) {
        const auto service = signIn(provider)->networkService();
        for (const auto& [name, reply] : LocalProvider::brokenReplies()) {
            SCOPED_TRACE((path + ": " + name).toStdString());
            clearNotifications();
            server(provider).answerNext(path, reply);
            QList<bool> expired;
            service->checkHasTokenExpired([&](std::optional<bool> has, const Error&) { expired.append(has == true); });
            settle();
            EXPECT_EQ(expired, QList<bool>{false});
            EXPECT_LE(errors().size(), 1);
        }
    }
}

TEST_F(Services, ARefusedCodeIsToldOnce) {
    for (const auto provider : {twitch, nembaConnect, zoom, vimeo, boxCast, screen9, periscope, instagram}) {
        server(provider);
        clearNotifications();
        newAccount(provider)->networkService()->requestAccountAccessTokenWith("x&redirect_uri=y +", true);
        settle();
        EXPECT_EQ(errors().size(), 1) << traitsOf(provider).word.toStdString();
        EXPECT_EQ(server(provider).requests().value(0).fields["code"], "x&redirect_uri=y +");
    }
    EXPECT_TRUE(manager.accounts.isEmpty());
}

TEST_F(Services, ZoomOutlastsAnOutageButNotARefusal) {
    const auto account = signInAs<NMZoomAccount>();
    EXPECT_EQ(account->zakToken(), "zak-" + account->accessToken());
    for (const Reply& outage : {Reply{.ending = Reply::Dropped}, Reply::json(Map{{"message", "Busy"}}, 503),
                                Reply::json(Map{{"access_token", "no"}}, 500)}) {
        server(zoom).answerNext("/oauth/token", outage);
        checkHourly();
        EXPECT_TRUE(account->isTokenValid);
    }
    checkHourly();
    EXPECT_TRUE(account->isTokenValid);
    EXPECT_EQ(account->zakToken(), "zak-" + account->accessToken());

    server(zoom).revokeRefreshTokens();
    checkHourly();
    EXPECT_EQ(errors(), coded(account, 124));
    EXPECT_EQ(account->refreshToken(), "");
    authorize(account, false);
    settle();
    EXPECT_TRUE(account->isTokenValid);
}

TEST_F(Services, ZoomUsesARefreshTokenOnceAndSavesTheNext) {
    const auto account = signIn(zoom);
    const QString first = account->refreshToken();
    server(zoom).on("GET", "/v2/users/me", [](const auto&) { return Reply{502, "<html>"}; });
    answerQueue().sync([&] {
        manager.checkTokenExpiration();
        manager.checkTokenExpiration();
    });
    settle();
    EXPECT_EQ(errors(), Errors());
    const QString second = stored(account)["REFRESH_TOKEN"].toString();
    EXPECT_NE(second, first);

    server(zoom).answerNext("/oauth/token", Reply::json(Map{{"access_token", "alone"}}));
    checkHourly();
    EXPECT_EQ(account->accessToken(), "alone");
    EXPECT_EQ(account->refreshToken(), second);
}

TEST_F(Services, TwitchKeepsTheSignInWhenTheRegistrationIsWrong) {
    const auto account = signIn(twitch);
    const QString token = account->refreshToken();
    for (const auto& [message, kept] : {std::pair{"missing client secret", token}, {"Invalid refresh token", ""}}) {
        server(twitch).on("GET", "/oauth2/validate", [](const auto&) {
            return Reply::json(Map{{"status", 401}}, 401);
        });
        server(twitch).answerNext("/oauth2/token", Reply::json(Map{{"status", 400}, {"message", message}}, 400));
        checkHourly();
        EXPECT_EQ(account->refreshToken(), kept) << message;
    }
}

TEST_F(Services, TwitchIsAskedAgainForPermissionsThatATokenLacks) {
    const auto account = signIn(twitch);
    server(twitch).on("GET", "/oauth2/validate", [](const auto&) {
        return Reply::json(Map{{"scopes", QVariantList{"user:read:email", "channel_read"}}});
    });
    checkHourly();
    EXPECT_FALSE(account->isTokenValid);
    EXPECT_TRUE(account->refreshToken().isEmpty()) << "a renewal would bring no more";
    EXPECT_EQ(errors(), coded(account, 401));
}

TEST_F(Services, VimeoSaysWhyItRefuses) {
    const std::pair<Map, QString> cases[] = {
        {{{"error", "unauthorized_client"}, {"error_description", "No such client"}}, "No such client"},
        {{{"error_code", 8003}}, "401 Unauthorized"}};
    for (const auto& [answer, reason] : cases) {
        clearNotifications();
        server(vimeo).answerNext("/oauth/access_token", Reply::json(answer, 401));
        authorize(newAccount(vimeo));
        settle();
        EXPECT_EQ(errors().value(0)[ErrorFailureReasonKey], reason);
    }
}

TEST_F(Services, NembaConnectNamesAUserSomehowAndKeepsARefusedToken) {
    server(nembaConnect).setUser({.name = "", .email = ""});
    const auto account = signIn(nembaConnect);
    EXPECT_EQ(account->userName(), "1001");
    server(nembaConnect).setUser({.name = ""});
    checkHourly();
    EXPECT_EQ(stored(account)["USERNAME"], "ann@example.org");
    server(nembaConnect).expireAccessTokens();
    checkHourly();
    EXPECT_TRUE(account->isTokenValid);
    EXPECT_EQ(errors(), Errors());

    UserDefaults& defaults = UserDefaults::standard();
    defaults.setValue("NembaConnectLoginURL", "https://test.example/in?c=%1$@");
    for (const bool isDebugging : {true, false}) {
        defaults.setValue("Debug", isDebugging);
        EXPECT_EQ(account->networkService()->loginUrl() == QUrl("https://test.example/in?c=4711"), isDebugging);
    }
}

TEST_F(Services, BoxCastTellsOfItsAddOnAndOfAnExpiredToken) {
    const auto account = signInAs<NMBoxCastAccount>();
    const struct {
        Reply reply;
        std::optional<bool> verdict;
        int posted;
        bool isValid;
    } steps[] = {{Reply::json(Map{{"feature_flags", QVariantList()}}), false, 802, false},
                 {Reply::json(Map{{"feature_flags", QVariantList{"static_rtmp"}}}), true, 0, true},
                 {Reply{502, "<html>"}, std::nullopt, 0, true},
                 {Reply::json(Map{{"error", "busy"}}), false, 0, true},
                 {LocalProvider::invalidToken(), false, 803, false}};
    for (const auto& [reply, verdict, posted, isValid] : steps) {
        clearNotifications();
        server(boxCast).answerNext("/account", reply);
        QList<std::optional<bool>> verdicts;
        std::static_pointer_cast<NMBoxCastNetworkService>(account->networkService())
            ->checkHasAccountStaticRTMPFeature([&](std::optional<bool> isEnabled) { verdicts.append(isEnabled); });
        settle();
        EXPECT_EQ(verdicts, QList{verdict});
        EXPECT_EQ(errors(), posted ? coded(account, posted) : Errors());
        EXPECT_EQ(account->isValid(), isValid);
    }
    checkHourly();
    EXPECT_TRUE(account->isValid());
    server(boxCast).expireAccessTokens();
    checkHourly();
    EXPECT_EQ(errors(), coded(account, 803));
}

TEST_F(Services, QuickchannelKeepsTheUsersChoice) {
    const auto account = signInAs<NMScreen9Account>();
    account->accountId = "12";
    checkHourly();
    EXPECT_EQ(stored(account)["SCREEN9_ACCOUNT_NAME"], "Sports");

    const QString token = account->accessToken();
    authorize(newAccount(screen9));
    settle();
    EXPECT_EQ(manager.accounts.size(), 1);
    EXPECT_NE(account->accessToken(), token);
    EXPECT_EQ(account->accountId(), "12");

    const qint64 large = (qint64(1) << 53) + 1;
    server(screen9).answerNext("/access",
                               Reply::json(QVariantList{Map{{"account", Map{{"id", "12"}, {"name", "Text"}}}},
                                                        Map{{"account", Map{{"id", large}, {"name", "Other"}}},
                                                            {"user", Map{{"name", "Half"}}}}}));
    checkHourly();
    const QList<NMScreen9WebAccount> listed{{"9007199254740993", "Other"}};
    EXPECT_EQ(account->webAccounts(), listed);
    EXPECT_EQ(account->accountName(), "Sports");

    server(screen9).answerNext("/access", Reply::json(QVariantList()));
    checkHourly();
    EXPECT_EQ(account->webAccounts(), listed);
    EXPECT_TRUE(errors().value(0)[ErrorDescriptionKey].toString().endsWith("Quickchannel.\nStatus code:200."));
}

TEST_F(Services, AnAnswerWithAnErrorAndTokensIsLoggedWithoutThem) {
    Map answer = server(screen9).issueTokens().fields();
    answer.insert("error", "strange");
    server(screen9).answerNext("/oauth2/token", Reply::json(answer));
    const auto account = newAccount(screen9);
    authorize(account);
    settle();
    EXPECT_EQ(errors().value(0)[ErrorFailureReasonKey], "strange");
    EXPECT_TRUE(account->accessToken().isNull());
    EXPECT_TRUE(log().contains("strange"));
}

TEST_F(Services, PeriscopeIsMendedByANewSignIn) {
    const auto account = signInAs<NMPeriscopeAccount>();
    const QString before = account->accessToken();
    server(periscope).answerNext("/v1/me/broadcasts", {401, "Unauthorized"});
    for (int hour = 0; hour < 2; ++hour) {
        checkHourly();
        EXPECT_EQ(errors(), coded(account, 704));
    }
    clearNotifications();
    authorize(newAccount(periscope));
    settle();
    EXPECT_EQ(errors(), Errors());
    EXPECT_EQ(manager.accounts.size(), 1);
    EXPECT_TRUE(account->isTokenValid && account->isUserLoggedInBrowser);
    EXPECT_NE(stored(account)["ACCESS_TOKEN"], before);
}

TEST_F(Services, InstagramSavesItsRenewedTokenAndPrintsNone) {
    server(instagram).setUser({.id = "17841400000000001"});
    const auto account = signIn(instagram);
    ASSERT_TRUE(account);
    server(instagram).answerNext("/17841400000000001", {502, "<html>"});
    ::testing::internal::CaptureStdout();
    restart();
    settle();
    const auto printed = QString::fromStdString(::testing::internal::GetCapturedStdout());
    EXPECT_TRUE(printed.contains("INSTAGRAM RESPONSE") && printed.contains("/media"));
    EXPECT_FALSE(printed.contains(LocalProvider::secretMark));
    EXPECT_NE(stored(account)["ACCESS_TOKEN"], account->accessToken());
}

// The server works out the signatures of all three steps by itself.
TEST_F(Services, TwitterTakesTheRightPinAfterAWrongOne) {
    server(twitter).answerNext("/oauth/authorize", {503, "Later"}); // so that no PIN is typed for us
    const auto account = std::static_pointer_cast<NMTwitterAccount>(newAccount(twitter));
    authorize(account);
    for (const QString& pin : {QString("0000"), twitterPin}) {
        account->requestAccessTokenWith(pin);
        settle();
        EXPECT_EQ(manager.accountExists(account), pin == twitterPin);
    }
    EXPECT_EQ(errors().size(), 1) << "for the wrong one";
}

} // namespace vela::testing
