#include "libs/accounts/kinds/NMFacebookAccount.h"

#include "libs/accounts/NMAccountLog.h"
#include "libs/accounts/store/NMDataStore.h"

namespace vela {

static const bool registered = addAccountClass<NMFacebookAccount>("NMFacebookAccount");

QString NMFacebookAccount::profileUrlString() const {
    return serviceAddress("web", "/settings");
}

static const QString& tokenKey() {
    return traitsOf(NMFacebookAccount::provider).keychainTokenKey;
}

void NMFacebookAccount::setup() {
    removeLegacyTokenEntries();
    NMAccount::setup();
}

QStringList NMFacebookAccount::permissions() {
    return {"pages_manage_posts", "publish_video", "pages_show_list", "pages_read_engagement"};
}

std::optional<FacebookToken> NMFacebookAccount::facebookLoginAuthToken() const {
    const QString name = userName;
    if (name.isNull()) return std::nullopt;
    return FacebookToken::fromStored(NMDataStore::shared().keychain().objectForKey(tokenKey()).toMap().value(name));
}

void NMFacebookAccount::setFacebookLoginAuthToken(const std::optional<FacebookToken>& token) {
    const QString name = userName;
    if (name.isNull() || !token) return;
    const auto file = [name, entry = token->stored()](const QVariant& stored) {
        QVariantMap usersToken = stored.toMap();
        usersToken.insert(name, entry);
        return usersToken;
    };
    NMDataStore::shared().updateObject(tokenKey(), file, NMDataStore::Sensitive);
}

void NMFacebookAccount::willBeDeleted() {
    const QString name = userName;
    if (name.isNull()) return;
    const auto remove = [name](const QVariant& stored) {
        QVariantMap usersToken = stored.toMap();
        usersToken.remove(name);
        return usersToken.isEmpty() ? QVariant() : usersToken;
    };
    NMDataStore::shared().updateObject(tokenKey(), remove, NMDataStore::Sensitive);
}

std::optional<FacebookLogin> NMFacebookAccount::facebookLoginAccount() const {
    return facebookLoginAccountFrom(facebookLoginAuthToken());
}

std::optional<FacebookLogin>
NMFacebookAccount::facebookLoginAccountFrom(const std::optional<FacebookToken>& token) const {
    const auto credentials = registeredCredentials();
    if (!credentials || credentials->clientID.isEmpty()) return std::nullopt;
    return FacebookLogin{credentials->clientID, token};
}

QString NMFacebookAccount::accessToken() const {
    const auto login = facebookLoginAccount();
    return login ? login->accessToken() : QString();
}

void NMFacebookAccount::setAccessToken(const QString&) {
    NMAccountLog::log("The access token of a Facebook account is managed by its login and cannot be set.");
}

} // namespace vela
