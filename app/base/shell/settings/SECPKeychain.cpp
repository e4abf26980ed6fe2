#include "app/base/shell/settings/SECPKeychain.h"

#include "platform/data/Secrets.h"

namespace vela {

namespace {

// Apart from what the application keeps for its own services.
QString serviceOf(const QString& server) {
    return QStringLiteral("internet password: ") + server;
}

bool isMissing(const Error& error) {
    return error.is(SecretErrorDomain, SecretNotFound);
}
Error keychainError(const Error& error) {
    return {NMKeychainErrorDomain, error.code()};
}

} // namespace

Result<QString> SECPKeychain::readInternetPasswordForAccount(const QString& account, const QString& server) {
    if (account.isNull() || server.isNull()) return QString();
    const auto password = Secrets::shared().get(serviceOf(server), account);
    if (password) return QString::fromUtf8(*password);
    return isMissing(password.error()) ? Result<QString>(QString()) : keychainError(password.error());
}

Result<bool> SECPKeychain::writeInternetPassword(const QString& password, const QString& account,
                                                 const QString& server) {
    if (password.isNull() || account.isNull() || server.isNull()) return false;
    const auto stored = Secrets::shared().set(serviceOf(server), account, password.toUtf8());
    return stored ? Result<bool>(true) : keychainError(stored.error());
}

Result<bool> SECPKeychain::removeInternetPasswordForAccount(const QString& account, const QString& server) {
    if (account.isNull() || server.isNull()) return false;
    const auto removed = Secrets::shared().remove(serviceOf(server), account);
    return removed || isMissing(removed.error()) ? Result<bool>(true) : keychainError(removed.error());
}

} // namespace vela
