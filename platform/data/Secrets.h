#pragma once

#include "platform/object/Result.h"

#include <memory>

namespace vela {

// Passwords and tokens, kept by the desktop's secret service or, without one, in an encrypted file that only its owner
// can read. Safe from any thread; calls may wait for the service, and for the user to unlock it, so keep them off the
// live threads.
//
// The key of that file lies beside it. This keeps the secrets from other users and from whoever gets hold of the file
// alone, say in a backup; it does not keep them from other programs of the same user.
class Secrets {
public:
    static Secrets& shared();
    // The fallback alone, in that folder; for tests.
    static std::unique_ptr<Secrets> inFolder(const QString& folder);
    virtual ~Secrets() = default;

    // `service` tells what it is for, `account` whose it is. Replaces what was there.
    virtual Result<void> set(const QString& service, const QString& account, const QByteArray& secret) = 0;
    // SecretNotFound when there is none. Any other error means that there may be one: don't store anew over it.
    virtual Result<QByteArray> get(const QString& service, const QString& account) const = 0;
    // SecretNotFound when there was none.
    virtual Result<void> remove(const QString& service, const QString& account) = 0;
};

inline const QString SecretErrorDomain = QStringLiteral("NSOSStatusErrorDomain");
constexpr int SecretNotFound = -25300;
constexpr int SecretsNotAvailable = -25291; // the place where they are kept can't be used
constexpr int SecretsLocked = -25308;       // and were not unlocked
constexpr int SecretsDamaged = -26275;      // or their key is gone

} // namespace vela
