#include "app/accounts/AccountsHost.h"
#include "app/base/shell/LaunchSteps.h"
#include "libs/accounts/testproviders/AccountsTest.h"
#include "platform/data/UserDefaults.h"
#include "platform/ui/Alert.h"

#include <QApplication>

namespace vela::testing {

using AccountSetup = AccountsTest;

TEST_F(AccountSetup, OffersTenServicesWithTheUsersRegistrations) {
    server(youtube);
    server(facebook);
    UserDefaults& defaults = UserDefaults::standard();
    defaults.setValue("HYYouTubeAppIdentifier", "custom");
    const AccountsHost host;
    const auto records = host.webServiceClientCredentials();
    ASSERT_EQ(records.size(), 10);
    for (const auto& record : records) {
        EXPECT_EQ(record.isComplete(), record.serviceProvider == youtube || record.serviceProvider == facebook);
        const auto placeholder = record.serviceProviderClassType.make({});
        EXPECT_EQ(placeholder->serviceType(), record.serviceProvider);
        EXPECT_EQ(record.serviceProviderClassTypeIdentifier(), "com.nemba.accounts." + placeholder->className());
    }
    EXPECT_EQ(records[1].clientID, "4711") << "an ID without a secret does not count";
    EXPECT_EQ(host.facebookAppAccessToken(), "4711|" + server(facebook).clientSecret);

    defaults.setValue("HYYouTubeClientSecret", "own");
    EXPECT_EQ(AccountsHost().webServiceClientCredentials()[1].clientID, "custom");
    defaults.remove("HYYouTubeAppIdentifier");
}

// Without a desktop that shows notifications, those are alerts, too.
TEST_F(AccountSetup, ErrorsReachTheUser) {
    LaunchSteps::run(LaunchSteps::Init);
    const auto box = newAccount(boxCast), other = newAccount(twitch), channel = newAccount(youtube);
    manager.accounts = {box, other, channel};
    QStringList shown;
    const auto before = Alert::setAnswerer([&](Alert& alert) {
        shown.append(alert.messageText + '|' + alert.informativeText);
        return Alert::SecondButton;
    });
    const QVariantMap described{
        {ErrorDescriptionKey, "A"}, {ErrorFailureReasonKey, "B"}, {ErrorRecoverySuggestionKey, "C"}};
    const std::pair<QVariantMap, QString> cases[] = {
        {{{other->uuidString(), 802}}, {}},
        {{{other->uuidString(), 201}}, {}},
        {{{channel->uuidString(), 201}},
         "Account token expired.|YouTube: Access token has expired, been revoked, or is otherwise invalid."},
        {{{box->uuidString(), 802}},
         "Additional setup needed.|BoxCast: Enable the static RTMP add-on in your BoxCast account."},
        {described, "A|B\n\nC"},
        {described, {}},
        {{{other->uuidString(), 401}},
         "Account token expired.|Twitch: Access token has expired, been revoked, or is otherwise invalid."}};
    QStringList expected;
    for (const auto& [userInfo, text] : cases) {
        NotificationCenter::shared().post(NMAccountErrorNotification, nullptr, userInfo);
        if (!text.isEmpty()) expected.append(text);
        EXPECT_TRUE(spinUntil([&] { return shown.size() >= expected.size(); }, 20000));
    }
    EXPECT_EQ(shown, expected);

    // Nobody answers: while the network is away, one alert is enough.
    setHasDisplay(true);
    Alert::setAnswerer([&](Alert& alert) { return shown.append(alert.messageText), std::nullopt; });
    const auto tell = [](const QString& name, bool isOutage) {
        QVariantMap userInfo{{ErrorDescriptionKey, name}, {ErrorFailureReasonKey, "Away"}};
        if (isOutage) userInfo.insert(AccountOutageKey, true);
        NotificationCenter::shared().post(NMAccountErrorNotification, nullptr, userInfo);
    };
    const auto closeAll = [] {
        for (QWidget* each : QApplication::topLevelWidgets()) each->close();
    };
    tell("Twitch", true);
    tell("BoxCast", true);
    tell("Last", false);
    EXPECT_TRUE(spinUntil([&] { return shown.contains("Last"); }, 60000));
    EXPECT_EQ(shown.mid(expected.size()), QStringList({"Twitch", "Last"}));
    closeAll();

    // A sign-in has failed for the same reason: the outage needs no other window, until there is another one.
    shown.clear();
    tell("Zoom", false);
    tell("Vimeo", false);
    tell("Zoom", true);
    tell("Last", false);
    EXPECT_TRUE(spinUntil([&] { return shown.contains("Last"); }, 60000));
    EXPECT_EQ(shown, QStringList({"Zoom", "Vimeo", "Last"}));
    closeAll();
    tell("Later", true);
    EXPECT_TRUE(spinUntil([&] { return shown.contains("Later"); }, 20000));
    closeAll();
    setHasDisplay(false);
    Alert::setAnswerer(before);
}

} // namespace vela::testing
