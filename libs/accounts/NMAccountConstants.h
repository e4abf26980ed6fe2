#pragma once

#include "libs/accounts/NMWebServiceProvider.h"
#include "libs/accounts/protocols/AccountNotificationNames.h"

// Names, paths and addresses of the services. Titles, keys and each service's own notification: `traitsOf`.

namespace vela {

// An account came or went, or its token was judged. Without a sender, on any thread.
inline const QString NMAccountsAccountsDidChangeNotification =
    QStringLiteral("NMAccountsAccountsDidChangeNotification");
// On any thread. The user info has the texts of an error, or one entry: {an account's UUID or a title: error number}.
inline const QString NMAccountErrorNotification = QStringLiteral("NMAccountError");
// Twitter's and Twitch's sign-in has ended.
inline const QString NMAccountLoginDidFinishNotification = QStringLiteral("accountLoginDidFinishNotificationName");

enum class NMWebServiceProviderState { accountDidChange, loginDidFinish };

namespace NMAccountConstants {

// Empty when the service has no such notification.
QString notificationNameFor(NMWebServiceProvider accountType, NMWebServiceProviderState accountState);

namespace Resources {
inline const QString accountPreferencesImageName = QStringLiteral("accountPreferencesIcon");
inline const QString accountPreferencesCautionImageName = QStringLiteral("accountPreferencesIconCaution");
} // namespace Resources

// Addresses follow the table of hosts, and are empty where it has none.

namespace YouTube {
// Of the channel, where broadcasts are planned.
QString newDashboardURL(const QString& channelID);
} // namespace YouTube

namespace Twitch {
QString baseUrl();      // ends in "/"
QString oAuthBaseUrl(); // does not
} // namespace Twitch

namespace Zoom {
QString baseUrl();
QString apiBaseUrl();
} // namespace Zoom

namespace Facebook {
QString baseUrl();
QString businessIntegrationsLink();
QString howToChangeSettingsInBusinessIntegrationsLink();
inline const QString privacyAlertMessageText = QStringLiteral("Make Sure You Reach Everybody.");
QString privacyAlertInformativeText();
QString businessIntegrationsText();
} // namespace Facebook

namespace Periscope {
QString baseUrl(); // ends in "/v1"
QString tokenUrl();
QString userUrl();
inline const QString createBroadcastPath = QStringLiteral("/broadcast/create");
inline const QString publishBroadcastPath = QStringLiteral("/broadcast/publish");
inline const QString stopBroadcastPath = QStringLiteral("/broadcast/stop");
inline const QString regionPath = QStringLiteral("/region");
inline const QString broadcastListPath = QStringLiteral("/me/broadcasts");
} // namespace Periscope

namespace BoxCast {
QString baseUrl(); // ends in "/"
QString staticRtmpFeatureInfoUrl();
inline const QString accountPath = QStringLiteral("account");
inline const QString broadcastsListPath = QStringLiteral("account/broadcasts");
inline const QString channelsListPath = QStringLiteral("account/channels");
} // namespace BoxCast

namespace Screen9 {
QString baseUrl(); // ends in "/"
QString dashboardUrl();
inline const QString liveChannelListPath = QStringLiteral("/live/channels/");
} // namespace Screen9

} // namespace NMAccountConstants

} // namespace vela
