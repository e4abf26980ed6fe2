#pragma once

#include "platform/object/Result.h"

namespace vela {

// The passwords of a model object, as they lie in its saved dictionary: only this user can read them, with a key that
// is among the user's secrets. So they are saved, discarded and copied with the file that they belong to. For one
// thread at a time.
class SealedTexts {
public:
    // Seals the texts that are not empty; the answer is empty when all are. `purpose` names where they may be sent: it
    // is saved in the open beside them. Texts that did not change since they were opened, or could not be opened, keep
    // their seal, as do all when the system can't encrypt. Never waits.
    QString seal(const QVariantMap& texts, const QString& purpose = {}) const;
    // Answers nothing when another user sealed them, or for another purpose. Waits, perhaps for the user to unlock the
    // secrets.
    QVariantMap open(const QString& sealed, const QString& purpose = {});
    // Whether what this process has sealed can be opened later. Waits a moment for a new key to be stored, and tries
    // again what failed before.
    static Result<void> settle();

private:
    mutable QVariantMap texts_;
    mutable QString purpose_, sealed_;
};

} // namespace vela
