#include "libs/accounts/kinds/NMFacebookAccount.h"
#include "libs/accounts/services/NMYoutubeNetworkService.h"
#include "libs/accounts/store/NMDataStore.h"
#include "libs/accounts/testproviders/AccountsTest.h"

namespace vela::testing {

using Map = QVariantMap;
using Errors = QList<QVariantMap>;

struct Upkeep : AccountsTest {
    const QString tokenPath = "/o/oauth2/token", channelsPath = "/youtube/v3/channels";
};
using YouTube = Upkeep;
using Facebook = Upkeep;

TEST_F(YouTube, RenewsAnExpiredTokenAndSavesIt) {
    const auto account = signIn(youtube);
    const QString before = account->accessToken();
    server(youtube).expireAccessTokens();
    server(youtube).setUser({.name = "Renamed"});
    checkHourly();
    EXPECT_NE(account->accessToken(), before);
    EXPECT_TRUE(account->isTokenValid);
    EXPECT_EQ(account->userName(), "Renamed");
    EXPECT_EQ(errors(), Errors());
    restart();
    EXPECT_EQ(manager.accounts.at(0)->accessToken(), account->accessToken());
}

TEST_F(YouTube, ATokenRenewedAtLaunchIsSaved) {
    signIn(youtube);
    server(youtube).expireAccessTokens();
    restart();
    restart();
    settle();
    EXPECT_EQ(server(youtube).requests(tokenPath).size(), 2) << "the sign-in and one renewal";
}

TEST_F(YouTube, ARefusedRenewalEndsTheSignIn) {
    const auto account = signIn(youtube);
    server(youtube).expireAccessTokens();
    server(youtube).revokeRefreshTokens();
    checkHourly();
    EXPECT_FALSE(account->isTokenValid);
    EXPECT_EQ(errors(), (Errors{Map{{account->uuidString(), 201}}})) << "told once";
}

TEST_F(YouTube, AnOutageLosesNothing) {
    const auto account = signIn(youtube);
    const Map before = account->dictionary();
    server(youtube).on("GET", channelsPath, [](const auto&) { return Reply{.ending = Reply::Dropped}; });
    checkHourly();
    EXPECT_TRUE(account->isTokenValid);
    EXPECT_EQ(account->dictionary(), before);
    ASSERT_EQ(errors().size(), 1);
    EXPECT_EQ(errors()[0][ErrorDescriptionKey], "YouTube");
}

// The hour is over, and the line is away: whoever then starts a stream is not sent to sign in.
TEST_F(Upkeep, OnlyARefusalEndsASignIn) {
    using Contact = NMAccount::Contact;
    for (const auto& [provider, path] : {std::pair(youtube, tokenPath),
                                         {twitch, "/oauth2/token"},
                                         {zoom, "/oauth/token"},
                                         {screen9, "/oauth2/token"},
                                         {periscope, "/v1/oauth/token"}}) {
        SCOPED_TRACE(qPrintable(getStringKeyFor(provider)));
        const auto account = signIn(provider);
        server(provider).expireAccessTokens();
        for (const Reply& outage : {Reply{502, "<html>"}, Reply{429, "<html>"}, Reply{.ending = Reply::Dropped}}) {
            server(provider).answerNext(path, outage);
            checkHourly();
            EXPECT_TRUE(account->isTokenValid());
            EXPECT_EQ(account->contact(), Contact::Silent);
        }
        checkHourly();
        EXPECT_TRUE(account->isTokenValid());
        EXPECT_EQ(account->contact(), Contact::Answered);
        server(provider).expireAccessTokens();
        server(provider).revokeRefreshTokens();
        checkHourly();
        EXPECT_FALSE(account->isTokenValid());
    }
}

// As Google answers when somebody has made another client or project there.
TEST_F(YouTube, ATokenOfAnotherRegistrationNeedsANewSignIn) {
    const auto account = signIn(youtube);
    server(youtube).expireAccessTokens();
    server(youtube).answerNext(
        tokenPath, Reply::json(Map{{"error", "unauthorized_client"}, {"error_description", "Unauthorized"}}, 401));
    checkHourly();
    EXPECT_EQ(account->refreshToken(), "") << "or \"Authorize\" would send it again";
    for (const Map& error : errors()) EXPECT_EQ(error.keys(), QStringList{account->uuidString()});
    EXPECT_FALSE(errors().isEmpty());
}

TEST_F(YouTube, CallersShareOneRenewal) {
    const auto service = signIn(youtube)->networkService();
    std::atomic<int> renewed = 0;
    answerQueue().sync([&] {
        for (int i = 0; i < 3; ++i)
            service->requestAccountAccessTokenRenewal([&](bool isRenewed) { renewed += isRenewed; });
    });
    settle();
    EXPECT_EQ(renewed, 3);
    EXPECT_EQ(server(youtube).requests(tokenPath).size(), 2);
}

TEST_F(YouTube, EveryRenewalAndCheckCompletesOnce) {
    const auto account = signIn(youtube);
    const Map before = account->dictionary();
    const auto renewFails = [&](const Ref<NMAccount>& whose) {
        clearNotifications();
        QList<bool> results;
        whose->networkService()->requestAccountAccessTokenRenewal([&](bool isRenewed) { results.append(isRenewed); });
        settle();
        EXPECT_EQ(results, QList<bool>{false});
        EXPECT_EQ(errors().size(), 1);
    };
    for (const auto& [name, reply] : LocalProvider::brokenReplies()) {
        SCOPED_TRACE(name.toStdString());
        server(youtube).answerNext(tokenPath, reply);
        renewFails(account);
    }
    EXPECT_EQ(account->dictionary(), before);

    const auto empty = newAccount(youtube);
    renewFails(empty);
    int checks = 0;
    empty->networkService()->checkHasTokenExpired(
        [&](std::optional<bool> hasExpired, const Error&) { checks += !hasExpired; });
    EXPECT_EQ(checks, 1);
}

TEST_F(YouTube, ALookupGivesUp) {
    const auto account = signIn(youtube);
    const Map quota{
        {"code", 403}, {"message", "Over"}, {"errors", QVariantList{Map(), Map{{"reason", "quotaExceeded"}}}}};
    const QString refused = "YouTube (Ann) has refused a request";
    const struct {
        Reply reply;
        int renewals;
        QString description, reasonEnding;
    } cases[] = {
        {Reply::json(Map{{"error", quota}}, 403), 0, refused, "Over"},
        {Reply::json(Map{{"error", "backend"}}, 500), 0, "YouTube (Ann) does not answer", "backend"},
        {Reply::json(Map{{"error", Map{{"message", "Invalid Credentials"}}}}, 401), 1, refused, "Invalid Credentials"},
        {Reply::json(Map()), 0, "Unexpected error while talking to YouTube.", "requires phone verification."},
        {Reply::json(Map{{"items", QVariantList()}}), 0, "Youtube", "Nemba Software Support."}};
    for (const auto& [reply, renewals, description, reasonEnding] : cases) {
        clearNotifications();
        const auto before = server(youtube).requests(tokenPath).size();
        server(youtube).on("GET", channelsPath, [reply = reply](const auto&) { return reply; });
        account->networkService()->requestAccountUserData(false);
        settle();
        EXPECT_EQ(server(youtube).requests(tokenPath).size() - before, renewals);
        ASSERT_EQ(errors().size(), 1);
        EXPECT_EQ(errors()[0][ErrorDescriptionKey], description);
        EXPECT_TRUE(errors()[0][ErrorFailureReasonKey].toString().endsWith(reasonEnding));
    }
}

TEST_F(YouTube, ACodeAddsNoField) {
    server(youtube);
    newAccount(youtube)->networkService()->requestAccountAccessTokenWith("4/a&redirect_uri=x +ä", true);
    settle();
    EXPECT_EQ(server(youtube).requests(tokenPath).value(0).body,
              "client_id=4711&client_secret=s3cr3t%2Bof/client&redirect_uri=" + server(youtube).redirectURI().toUtf8() +
                  "&grant_type=authorization_code&code=4/a%26redirect_uri=x%20%2B%C3%A4");
}

TEST_F(Facebook, TheProbeFollowsGraphsErrors) {
    const auto account = signIn(facebook);
    const auto graphError = [](int code) { return Reply::json(Map{{"error", Map{{"code", code}}}}, 400); };
    const struct {
        std::optional<Reply> reply;
        int posted;
        bool isValid;
    } steps[] = {{graphError(4), 599, true},
                 {graphError(190), 501, false},
                 {graphError(102), 500, false},
                 {std::nullopt, 0, true},
                 {Reply{502, "<html>"}, UrlErrorBadServerResponse, true},
                 {std::nullopt, 0, true}};
    for (const auto& [reply, posted, isValid] : steps) {
        if (reply) server(facebook).answerNext("/v8.0/me", *reply);
        checkHourly();
        EXPECT_EQ(errors(), (posted ? Errors{{{account->uuidString(), posted}}} : Errors()));
        EXPECT_EQ(account->isTokenValid(), isValid) << posted;
    }
}

TEST_F(Facebook, SigningInAgainNeedsTheSamePerson) {
    const auto account = signIn(facebook);
    const QString first = account->accessToken();
    server(facebook).setUser({.id = "2", .name = "Bob"});
    authorize(account, false);
    settle();
    EXPECT_EQ(errors().value(0)[ErrorDescriptionKey], "Re-authorization failed.");
    EXPECT_EQ(account->accessToken(), first);

    server(facebook).setUser({.name = "Ann Married"});
    authorize(account, false);
    restart();
    const auto restored = manager.accounts.at(0);
    EXPECT_NE(restored->accessToken(), first);
    EXPECT_EQ(restored->readableConfigurationDictionary(),
              (Map{{"USERNAME", "Ann Married"}, {"IDENTIFIER", "1001"}, {"ACCESS_TOKEN", account->accessToken()}}));

    manager.removeAccount(restored);
    EXPECT_EQ(NMDataStore::shared().keychain().dictionaryRepresentation(), (Map{{"accountsData", Map()}}))
        << "no token is left";
}

TEST_F(Facebook, WhoHasAnotherNameThereIsStillTheSame) {
    for (const auto provider : {facebook, vimeo}) {
        const auto account = signIn(provider);
        server(provider).setUser({.name = "Ann Married"});
        authorize(newAccount(provider));
        settle();
        EXPECT_EQ(manager.accountsFor(provider), QList{account});
        EXPECT_EQ(account->userName(), "Ann Married");
    }
    EXPECT_EQ(NMDataStore::shared().keychain().objectForKey(traitsOf(facebook).keychainTokenKey).toMap().keys(),
              QStringList("Ann Married"));
}

TEST_F(Facebook, ReportsThePermissionsOfAllAccounts) {
    signIn(facebook);
    server(facebook).setUser({.id = "2", .name = "Bob"});
    signIn(facebook);
    server(facebook).answerNext("/v8.0/2/permissions", {.ending = Reply::Dropped});
    QStringList calls;
    manager.checkFacebookPermissions(
        [&](const QString& report, const Error& error) { calls.append(error ? "error" : report); });
    settle();
    EXPECT_EQ(calls, (QStringList{"error", "Username: Ann\nID: 1001\n\nPermissions:\n\tpublish_video:\tgranted\n\n"}));
}

TEST_F(Facebook, PostsABatchWithAnotherToken) {
    const auto account = std::static_pointer_cast<NMFacebookAccount>(signIn(facebook));
    server(facebook).on("POST", "/v8.0/", [](const auto& request) {
        return Reply::json(QVariantList{request.token, request.fields["batch"]});
    });
    Map answer;
    account->facebookLoginAccount()->request(
        "", {{"batch", "[a&b]"}}, [&](const auto& got) { answer = got.valueOr({}); }, "POST", "page");
    settle();
    EXPECT_EQ(answer, (Map{{"batch", QVariantList{"page", "[a&b]"}}}));
}

} // namespace vela::testing
