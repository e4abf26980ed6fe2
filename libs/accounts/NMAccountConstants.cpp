#include "libs/accounts/NMAccountConstants.h"

#include "libs/accounts/NMAccountManager.h"
#include "libs/accounts/web/WebServices.h"

namespace vela::NMAccountConstants {

using enum NMWebServiceProvider;

namespace {

QString address(NMWebServiceProvider provider, const QString& role, const QString& path) {
    return WebServices::shared().address(provider, role, path);
}

QString hostName() {
    const auto application = NMAccountManager::shared().delegateOfAppIdentification();
    return application ? application->appName() : QStringLiteral("Host app");
}

} // namespace

QString notificationNameFor(NMWebServiceProvider accountType, NMWebServiceProviderState accountState) {
    if (accountType < nembaConnect || accountType > boxCast) return NMAccountsAccountsDidChangeNotification;
    if (accountState == NMWebServiceProviderState::accountDidChange || accountType == facebook)
        return traitsOf(accountType).accountDidChangeNotificationString;
    return accountType == twitch || accountType == twitter ? NMAccountLoginDidFinishNotification : QString();
}

QString Facebook::privacyAlertInformativeText() {
    return QStringLiteral(
               "The privacy settings assigned to %1 in the following dialog may limit who you can reach with your live "
               "stream.\n\nWe recommend changing needed Facebook privacy settings to \"Public\" so that your streams "
               "can reach everybody. You can still set the privacy of a specific broadcast in %1 to \"Friends\" or "
               "\"Private\" when setting up the stream.\nIf you've previously signed into Facebook, you can change the "
               "\"Business integrations visibility and post audience\" on Facebook under:")
        .arg(hostName());
}

QString Facebook::businessIntegrationsText() {
    return QStringLiteral("\"Settings\" -> \"Business Integrations\" -> \"%1\".").arg(hostName());
}

QString YouTube::newDashboardURL(const QString& channelID) {
    return address(youtube, "studio",
                   channelID.isEmpty() ? QStringLiteral("/")
                                       : QStringLiteral("/channel/%1/livestreaming/manage").arg(channelID));
}

QString Twitch::baseUrl() {
    return address(twitch, "api", "/");
}

QString Twitch::oAuthBaseUrl() {
    return address(twitch, "identity", "");
}

QString Zoom::baseUrl() {
    return address(zoom, "web", "/");
}

QString Zoom::apiBaseUrl() {
    return address(zoom, "api", "/");
}

QString Facebook::baseUrl() {
    return address(facebook, "web", "/");
}

QString Facebook::businessIntegrationsLink() {
    return address(facebook, "web", "/settings?tab=business_tools");
}

QString Facebook::howToChangeSettingsInBusinessIntegrationsLink() {
    return address(facebook, "web", "/help/405094243235242");
}

QString Periscope::baseUrl() {
    return address(periscope, "api", "/v1");
}

QString Periscope::tokenUrl() {
    return address(periscope, "api", "/v1/oauth/token");
}

QString Periscope::userUrl() {
    return address(periscope, "api", "/v1/me");
}

QString BoxCast::baseUrl() {
    return address(boxCast, "api", "/");
}

QString BoxCast::staticRtmpFeatureInfoUrl() {
    return address(boxCast, "web", "/pricing");
}

QString Screen9::baseUrl() {
    return address(screen9, "api", "/");
}

QString Screen9::dashboardUrl() {
    return address(screen9, "console", "/dashboard");
}

} // namespace vela::NMAccountConstants
