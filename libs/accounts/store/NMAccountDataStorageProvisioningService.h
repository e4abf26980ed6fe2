#pragma once

#include "platform/object/Value.h"

#include <QStringList>

namespace vela {

class NMAccount;

// Moves an account's fields into its stored dictionary and back. The keys are those of AccountPropertyKeys.h; one that
// is not for the account's service does nothing. Tokens that are no plain texts travel in their stored form.
class NMAccountDataStorageProvisioningService {
public:
    explicit NMAccountDataStorageProvisioningService(const Ref<NMAccount>& account);

    // Keys that are not in the dictionary leave their fields alone.
    void configure(const QVariantMap& dictionary);
    QVariantMap dictionary() const;

    // A value of the wrong kind clears a text, and leaves a flag or a token that is a text as it is.
    void setProperty(const QString& key, const QVariant& value);
    // Invalid when the field is absent.
    QVariant property(const QString& key) const;

protected:
    NMAccountDataStorageProvisioningService(const Ref<NMAccount>& account, QStringList keys);

private:
    const Weak<NMAccount> account_;
    const QStringList keys_; // in the order in which they are set
};

// Stores the user name and the OAuth 1.0a token alone.
class NMTwitterDataStorageProvisioningService : public NMAccountDataStorageProvisioningService {
public:
    explicit NMTwitterDataStorageProvisioningService(const Ref<NMAccount>& account);
};

} // namespace vela
