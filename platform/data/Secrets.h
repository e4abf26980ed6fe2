#pragma once

#include "object/Result.h"

#include <memory>

namespace vela {

// Passwords and tokens, kept by the desktop's secret service or, without one, in an encrypted file that only its owner
// can read. Safe from any thread; calls may wait for the service, so keep them off the live threads.
class Secrets {
public:
    static Secrets& shared();
    // The fallback alone, in that folder; for tests.
    static std::unique_ptr<Secrets> inFolder(const QString& folder);
    virtual ~Secrets() = default;

    // `service` tells what it is for, `account` whose it is. Replaces what was there.
    virtual Result<void> set(const QString& service, const QString& account, const QByteArray& secret) = 0;
    // SecretNotFound when there is none.
    virtual Result<QByteArray> get(const QString& service, const QString& account) const = 0;
    virtual Result<void> remove(const QString& service, const QString& account) = 0;
};

inline const QString SecretErrorDomain = QStringLiteral("NSOSStatusErrorDomain");
constexpr int SecretNotFound = -25300;

} // namespace vela
