#include "app/core/rendering/compositions/AccountInputs.h"
#include "libs/accounts/AccountChanges.h"
#include "libs/accounts/NMAccountConstants.h" // its names have to be there before `observations`
#include "libs/accounts/NMAccountManager.h"
#include "libs/accounts/kinds/NMFacebookAccount.h"
#include "libs/accounts/kinds/NMTwitterAccount.h"
#include "libs/accounts/store/AccountPropertyKeys.h"
#include "platform/object/NotificationCenter.h"

// What compositions learn of an account, renewed whenever the accounts change.

namespace vela {

namespace {

const QString liveVideoKey = QStringLiteral("accountFacebookLiveVideoIdentifier");

QVariantMap mapAccountPropertiesToRendererProtocol(const NMAccount& account) {
    // By NMAccountPublicPropertyBridge; the properties behind these are not passed on.
    static const QStringList keys{"accountUsername",           "accountPassword",   "accountAccessToken",
                                  "accountRefreshToken",       "accountIdentifier", "accountOAToken",
                                  "accountFacebookLoginToken", "accountOther",      liveVideoKey};
    QVariantMap data;
    const QVariantMap configuration = account.readableConfigurationDictionary();
    for (const auto& [key, value] : configuration.asKeyValueRange())
        if (const int code = int(convertedFrom(key)); code < keys.size()) data[keys[code]] = value;
    return data;
}

QVariantMap createAccountData(const NMAccount& account) {
    QVariantMap data = mapAccountPropertiesToRendererProtocol(account);
    data["accountType"] = account.serviceName();
    const auto credentials = account.registeredCredentials();
    if (credentials) data["accountConsumerSecret"] = credentials->clientSecret;
    if (const auto* twitter = dynamic_cast<const NMTwitterAccount*>(&account)) {
        if (const auto token = twitter->oaToken()) data["accountTwitterAccessSecret"] = token->secret;
        if (credentials) data["accountTwitterConsmerKey"] = credentials->clientID;
    }
    if (const auto* facebook = dynamic_cast<const NMFacebookAccount*>(&account))
        data[liveVideoKey] = facebook->liveVideoIdentifier().isEmpty() ? "Yay" : facebook->liveVideoIdentifier();
    return data;
}

// On the thread that has made the change: a show that is read right after launch has to find its accounts.
void offerAccounts(Notification&) {
    static std::mutex mutex; // so that the last offer is of the latest state
    std::lock_guard lock(mutex);
    QList<OfferedAccount> offered;
    for (const auto& account : NMAccountManager::shared().accounts())
        offered.append({account, account->serviceName(), account->userName(), createAccountData(*account)});
    AccountInputs::offer(offered);
}

const auto* const observations = [] {
    auto* tokens = new std::vector<Token>;
    for (const QString& name : accountChangeNotifications())
        tokens->push_back(NotificationCenter::shared().observe(name, offerAccounts));
    return tokens;
}();

} // namespace

} // namespace vela
