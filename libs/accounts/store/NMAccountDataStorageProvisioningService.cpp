#include "libs/accounts/store/NMAccountDataStorageProvisioningService.h"

#include "libs/accounts/kinds/NMBoxCastAccount.h"
#include "libs/accounts/kinds/NMFacebookAccount.h"
#include "libs/accounts/kinds/NMPeriscopeAccount.h"
#include "libs/accounts/kinds/NMScreen9Account.h"
#include "libs/accounts/kinds/NMTwitterAccount.h"
#include "libs/accounts/store/AccountPropertyKeys.h"
#include "libs/accounts/web/Answers.h"
#include "platform/data/Values.h"

namespace vela {

namespace {

namespace Key = NMAccountPrivatePropertyKey;

struct Binding {
    QString key;
    std::function<QVariant(NMAccount&)> get;
    std::function<void(NMAccount&, const QVariant&)> set;
};

template <typename Account, typename Get, typename Set> Binding bind(const QString& key, Get get, Set set) {
    return {key,
            [get](NMAccount& any) {
                auto* account = dynamic_cast<Account*>(&any);
                return account ? QVariant(get(*account)) : QVariant();
            },
            [set](NMAccount& any, const QVariant& value) {
                if (auto* account = dynamic_cast<Account*>(&any)) set(*account, value);
            }};
}

QVariant stored(const QString& text) {
    return text.isNull() ? QVariant() : text;
}

template <typename Token> QVariant stored(const std::optional<Token>& token) {
    return token ? token->stored() : QVariant();
}

template <typename Account> Binding text(const QString& key, Property<QString> Account::*field) {
    return bind<Account>(
        key, [field](Account& account) { return stored((account.*field)()); },
        [field](Account& account, const QVariant& value) { account.*field = textOf(value); });
}

Binding token(const QString& key, QString (NMAccount::*get)() const, void (NMAccount::*set)(const QString&)) {
    return bind<NMAccount>(
        key, [get](NMAccount& account) { return stored((account.*get)()); },
        [set](NMAccount& account, const QVariant& value) { (account.*set)(textOf(value)); });
}

// The user name comes first: a Facebook token is filed under it.
const QList<Binding>& bindings() {
    static const auto& all = *new QList<Binding>{
        text(Key::userName, &NMAccount::userName),
        text(Key::password, &NMAccount::password),
        token(Key::accessToken, &NMAccount::accessToken, &NMAccount::setAccessToken),
        token(Key::refreshToken, &NMAccount::refreshToken, &NMAccount::setRefreshToken),
        text(Key::identifier, &NMAccount::identifier),
        text(Key::email, &NMAccount::email),
        text(Key::userImageURL, &NMAccount::userImageURL),
        bind<NMTwitterAccount>(
            Key::oaToken, [](auto& account) { return stored(account.oaToken()); },
            [](auto& account, const QVariant& value) { account.oaToken = OAuth1Token::fromStored(value); }),
        text(Key::twitterId, &NMPeriscopeAccount::twitterId),
        text(Key::twitterUsername, &NMPeriscopeAccount::twitterUsername),
        text(Key::periscopeDisplayedUsername, &NMPeriscopeAccount::displayName),
        bind<NMBoxCastAccount>(
            Key::boxCastRTMP, [](auto& account) { return account.hasStaticRTMPFeatureAccess(); },
            [](auto& account, const QVariant& value) {
                if (const auto flag = boolValue(value)) account.hasStaticRTMPFeatureAccess = *flag;
            }),
        text(Key::facebookLiveVideoIdentifier, &NMFacebookAccount::liveVideoIdentifier),
        bind<NMFacebookAccount>(
            Key::facebookLoginToken, [](auto& account) { return stored(account.facebookLoginAuthToken()); },
            [](auto& account, const QVariant& value) {
                account.setFacebookLoginAuthToken(FacebookToken::fromStored(value));
            }),
        text(Key::screen9AccountId, &NMScreen9Account::accountId),
        text(Key::screen9AccountName, &NMScreen9Account::accountName),
        text(Key::screen9UserId, &NMScreen9Account::userId),
    };
    return all;
}

const Binding* bindingOf(const QString& key) {
    const auto found = std::ranges::find(bindings(), key, &Binding::key);
    return found == bindings().end() ? nullptr : &*found;
}

QStringList allKeys() {
    QStringList keys;
    for (const Binding& binding : bindings()) keys.append(binding.key);
    return keys;
}

} // namespace

NMAccountDataStorageProvisioningService::NMAccountDataStorageProvisioningService(const Ref<NMAccount>& account)
    : NMAccountDataStorageProvisioningService(account, allKeys()) {}

NMAccountDataStorageProvisioningService::NMAccountDataStorageProvisioningService(const Ref<NMAccount>& account,
                                                                                 QStringList keys)
    : account_(account), keys_(std::move(keys)) {}

NMTwitterDataStorageProvisioningService::NMTwitterDataStorageProvisioningService(const Ref<NMAccount>& account)
    : NMAccountDataStorageProvisioningService(account, {Key::userName, Key::oaToken}) {}

void NMAccountDataStorageProvisioningService::configure(const QVariantMap& dictionary) {
    for (const QString& key : keys_)
        if (const QVariant value = dictionary.value(key); value.isValid()) setProperty(key, value);
}

QVariantMap NMAccountDataStorageProvisioningService::dictionary() const {
    QVariantMap packed;
    for (const QString& key : keys_)
        if (const QVariant value = property(key); value.isValid()) packed.insert(key, value);
    return packed;
}

void NMAccountDataStorageProvisioningService::setProperty(const QString& key, const QVariant& value) {
    const auto account = account_.lock();
    if (const Binding* binding = bindingOf(key); binding && account) binding->set(*account, value);
}

QVariant NMAccountDataStorageProvisioningService::property(const QString& key) const {
    const auto account = account_.lock();
    const Binding* binding = bindingOf(key);
    return binding && account ? binding->get(*account) : QVariant();
}

} // namespace vela
