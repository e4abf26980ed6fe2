#pragma once

#include "platform/object/Result.h"

namespace vela {

// Passwords for accounts on servers, among the user's other secrets. May wait for the user to unlock them. Errors are
// of the domain "NMKeychainError", with the status as code. Only tests call this.
class SECPKeychain {
public:
    // Null without such a password.
    static Result<QString> readInternetPasswordForAccount(const QString& account, const QString& server);
    // Replaces an older one. False, and nothing happens, when one of the texts is null.
    static Result<bool> writeInternetPassword(const QString& password, const QString& account, const QString& server);
    // True also when there was none; false when one of the texts is null.
    static Result<bool> removeInternetPasswordForAccount(const QString& account, const QString& server);
};

inline const QString NMKeychainErrorDomain = QStringLiteral("NMKeychainError");

} // namespace vela
