#pragma once

#include "platform/object/Result.h"

#include <memory>

namespace vela {

// What a read has found of one secret, and the only way to write it: see `Secrets::write`.
class SecretReading {
public:
    // Of a secret that could not be read.
    SecretReading(const QString& service, const QString& account, const Error& obstacle)
        : service_(service), account_(account), obstacle_(obstacle) {}

    const QString& service() const { return service_; }
    const QString& account() const { return account_; }
    const std::optional<QByteArray>& stored() const { return stored_; }
    // What was written since, while `stored` could not be read.
    const std::optional<QByteArray>& later() const { return later_; }
    // Why `stored` is unknown; empty when it is known, also when there is none.
    const Error& obstacle() const { return obstacle_; }

private:
    friend class Secrets;
    QString service_, account_;
    std::optional<QByteArray> stored_, later_;
    Error obstacle_;
};

// Passwords and tokens, kept by the desktop's secret service or, without one, in an encrypted file that only its owner
// can read. Safe from any thread. Calls may wait for the service, so keep them off the live threads, but never for the
// user: what is locked stays so until a button asks for it.
//
// The key of that file lies beside it. This keeps the secrets from other users and from whoever gets hold of the file
// alone, say in a backup; it does not keep them from other programs of the same user.
class Secrets {
public:
    static Secrets& shared();
    // The fallback alone, in that folder; for tests.
    static std::unique_ptr<Secrets> inFolder(const QString& folder);
    virtual ~Secrets() = default;

    // `service` tells what it is for, `account` whose it is.
    virtual SecretReading read(const QString& service, const QString& account) const = 0;
    // Takes the place of what was read; nothing removes it. After a reading with an obstacle it replaces only what is
    // `later`, and is laid apart: what could not be read stays, and whoever reads both joins them.
    virtual Result<void> write(const SecretReading& reading, const std::optional<QByteArray>& secret) = 0;
    // For a button that says "Unlock", and for nothing else: has the service ask the user for what was found locked.
    // Returns at once.
    virtual void askToUnlock() {}

    // For secrets of one piece, of which the newest counts. Without an obstacle the error is SecretNotFound.
    Result<QByteArray> get(const QString& service, const QString& account) const;
    Result<void> set(const QString& service, const QString& account, const QByteArray& secret);
    // SecretNotFound when there was none. What can't be read can't be removed.
    Result<void> remove(const QString& service, const QString& account);

protected:
    static SecretReading found(const QString& service, const QString& account, const std::optional<QByteArray>& stored,
                               const std::optional<QByteArray>& later = {});
    static SecretReading hidden(const QString& service, const QString& account, const Error& obstacle,
                                const std::optional<QByteArray>& later);
};

// Posted on any thread when secrets can be read that could not before.
inline const QString SecretsDidOpenNotification = QStringLiteral("SecretsDidOpenNotification");

inline const QString SecretErrorDomain = QStringLiteral("NSOSStatusErrorDomain");
constexpr int SecretNotFound = -25300;
constexpr int SecretsNotAvailable = -25291; // the place where they are kept can't be used
constexpr int SecretsLocked = -25308;       // until the user unlocks them
constexpr int SecretsDamaged = -26275;      // or their key is gone

} // namespace vela
