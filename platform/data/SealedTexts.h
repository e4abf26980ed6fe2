#pragma once

#include "platform/object/Result.h"

#include <QStringList>

namespace vela {

// The passwords of a model object, as they lie in its saved dictionary: only this user can read them, with a key that
// is among the user's secrets. So they are saved, discarded and copied with the file that they belong to. What a file
// says can name such a key, and no other secret. For one thread at a time.
class SealedTexts {
public:
    // Seals the texts that are not empty; the answer is empty when all are. `purpose` names where they may be sent: it
    // is saved in the open beside them. Texts that did not change since they were opened, or could not be opened, keep
    // their seal, as do all when the system can't encrypt. Never waits.
    //
    // What is locked when new texts are sealed stays beside them, and joins them once it can be opened:
    // `open(seal(…))` answers all. It follows them to another purpose, which only this user can have it do.
    QString seal(const QVariantMap& texts, const QString& purpose = {}) const;
    // Answers nothing when another user sealed them, or for another purpose.
    QVariantMap open(const QString& sealed, const QString& purpose = {});
    // Why texts were missing when they were opened: SecretNotFound for those of another user or computer, else what
    // keeps their key locked. Then SecretsDidOpenNotification tells when to open them again.
    const Error& obstacle() const { return obstacle_; }
    bool isLocked() const { return !locked_.isEmpty(); }

    // Whether what this process has sealed can be opened later. Waits a moment for a new key to be stored, and tries
    // again what failed before.
    static Result<void> settle();

private:
    mutable QVariantMap texts_;
    mutable QString purpose_, sealed_;
    QStringList locked_;         // the parts of `sealed_` that could not be opened yet
    QStringList lockedPurposes_; // what those may have been sealed for
    Error obstacle_;
};

} // namespace vela
