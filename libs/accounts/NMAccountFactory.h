#pragma once

#include "libs/accounts/NMAccount.h"

namespace vela {

// Knows the classes of accounts that the application offers, and makes accounts. Main thread.
class NMAccountFactory {
public:
    static NMAccountFactory& shared();

    // Adds to the classes that are known; a later one of a type identifier takes the place of the earlier.
    void initializeAvailableAccountTypesFrom(const QList<NMWebServiceClientCredentials>& credentials);
    const QMap<QString, AccountClass>& availableAccountTypes() const { return types_; }
    // An account of each class that was known when this was first asked.
    QList<Ref<NMAccount>> availableAccounts();

    // A null UUID asks for a new one. Without a dictionary the account is ready to sign in, with the manager as its
    // delegate; with one it is configured by it and has no delegate.
    Ref<NMAccount> createAccountFor(const QUuid& uuid, const std::optional<QVariantMap>& configurationDictionary,
                                    const AccountClass& accountType) const;
    // Null for a service that the application does not offer.
    Ref<NMAccount> createAccountFor(const QUuid& uuid, const std::optional<QVariantMap>& configurationDictionary,
                                    NMWebServiceProvider serviceProvider) const;

private:
    QMap<QString, AccountClass> types_;
    std::optional<QList<Ref<NMAccount>>> placeholders_;
};

} // namespace vela
