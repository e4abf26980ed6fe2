#include "app/accounts/AccountsHost.h"

#include "app/base/shell/LaunchSteps.h"
#include "app/base/shell/help/HYHelpManager.h"
#include "libs/accounts/NMAccountManager.h"
#include "libs/accounts/NMAccountResources.h"
#include "libs/accounts/store/NMDataStore.h"
#include "libs/accounts/web/WebServices.h"
#include "libs/foundation/BundleInformation.h"
#include "libs/social/SocialNetworking.h"
#include "platform/data/UserDefaults.h"
#include "platform/threads/Log.h"

namespace vela {

namespace {

using enum NMWebServiceProvider;

const bool provided = LaunchSteps::provide("AccountsFramework", AccountsHost::setupAccountsFramework) &&
                      LaunchSteps::provide("SocialNetworkingFramework", setupSocialNetworkingFramework) &&
                      LaunchSteps::provide("SaveAccounts", [] { NMDataStore::shared().waitUntilSaved(); });

const NMAccountConstantsCompatibility HYAccountsConstants{
    .nembaConnectKeychainScreenNameKey = "HYNembaConnectScreenName",
    .nembaConnectKeychainTokenKey = "HYNembaConnectAccountToken",
    .nembaConnectUserIDKey = "HYNembaConnectUserID",
    .youTubeKeychainTokenKey = "HYYouTubeAccountToken",
    .youTubeKeychainScreenNameKey = "HYYouTubeScreenName",
    .twitterKeychainTokenKey = "HYTwitterAccessToken",
    .twitterKeychainScreenNameKey = "HYTwitterScreenName",
    .twitchKeychainTokenKey = "HYTwitchAccountToken",
    .twitchKeychainScreenNameKey = "HYTwitchScreenName",
    .facebookKeychainTokenKey = "HYFacebookAccessToken",
    .facebookKeychainScreenNameKey = "HYFacebookScreenName",
    .facebookIdentifierString = "HYFacebookIdentifier",
    .instagramKeychainTokenKey = "HYInstagramAccountToken",
    .instagramKeychainScreenNameKey = "HYInstagramScreenName",
};

// A registration with YouTube in the preferences wins over the file's.
void preferCustomRegistration(NMWebServiceClientCredentials& record) {
    NMWebServiceClientCredentials custom = record;
    custom.clientID = UserDefaults::standard().stringValue("HYYouTubeAppIdentifier");
    custom.clientSecret = UserDefaults::standard().stringValue("HYYouTubeClientSecret");
    if (custom.isComplete()) record = custom;
}

QList<NMWebServiceClientCredentials> readCredentials() {
    QList<NMWebServiceClientCredentials> records;
    for (const auto provider :
         {nembaConnect, youtube, facebook, twitter, twitch, boxCast, periscope, screen9, zoom, vimeo}) {
        records.append(WebServices::shared().credentials(provider));
        if (provider == youtube) preferCustomRegistration(records.last());
    }
    return records;
}

} // namespace

const Ref<AccountsHost>& AccountsHost::shared() {
    static const auto& host = *new Ref<AccountsHost>(std::make_shared<AccountsHost>());
    return host;
}

AccountsHost::AccountsHost() : credentials_(readCredentials()) {}

void AccountsHost::setupAccountsFramework() {
    static const auto oldConstants = std::make_shared<NMAccountConstantsCompatibility>(HYAccountsConstants);
    if (const QString problem = WebServices::shared().problem(); !problem.isEmpty())
        velaLog(LogAccounts, 1, WebServices::shared().path() + ": " + problem);
    NMAccountManager& manager = NMAccountManager::shared();
    NMAccountLog::addReceiver(shared());
    manager.setDelegateOfCompatibility(oldConstants);
    manager.setDelegateOfOnlineHelp(shared());
    manager.setDelegateOfAppIdentification(shared());
    manager.setDelegateOfWebServiceRequirements(shared());
}

QString AccountsHost::appName() const {
    return bundleName().isEmpty() ? QStringLiteral("velaCast") : bundleName();
}

QString AccountsHost::bundleIdentifier() const {
    const QString identifier = NMAccountResources::appId();
    return identifier.isEmpty() ? QStringLiteral("com.nemba.velaCast") : identifier;
}

void AccountsHost::provideOnlineHelpFor(NMWebServiceProvider provider) {
    HYHelpManager::sharedManager().provideOnlineHelpFor(int(provider));
}

void AccountsHost::receivedWithLogMessage(const QString& message) {
    velaLog(LogAccounts, 3, "NMAccounts: " + message.trimmed());
}

NMWebServiceClientCredentials AccountsHost::facebookCredentials() const {
    return *std::ranges::find(credentials_, facebook, &NMWebServiceClientCredentials::serviceProvider);
}

QString AccountsHost::facebookAppClientId() const {
    return facebookCredentials().clientID;
}

QString AccountsHost::facebookAppAccessToken() const {
    const auto record = facebookCredentials();
    return record.isComplete() ? record.clientID + '|' + record.clientSecret : QString();
}

} // namespace vela
