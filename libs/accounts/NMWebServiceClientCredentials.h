#pragma once

#include "libs/accounts/NMWebServiceProvider.h"
#include "platform/object/Value.h"

#include <QUuid>
#include <functional>

namespace vela {

class NMAccount;

// A class of accounts: makes one with that identity, or a placeholder for a null one.
struct AccountClass {
    QString typeIdentifier; // "com.nemba.accounts." and the name of the class
    std::function<Ref<NMAccount>(const QUuid& uuid)> make;
};

// Each class adds itself from its own file; see `addAccountClass` in NMAccount.h. Empty for a service without one.
AccountClass accountClassFor(NMWebServiceProvider provider);
bool setAccountClass(NMWebServiceProvider provider, AccountClass accountClass);

// The application's registration with one service. Absent texts are null.
struct NMWebServiceClientCredentials {
    QString clientID, clientSecret;
    QString redirectURI, redirectURIState;
    NMWebServiceProvider serviceProvider = NMWebServiceProvider::notDefined;
    AccountClass serviceProviderClassType;

    const QString& serviceProviderClassTypeIdentifier() const { return serviceProviderClassType.typeIdentifier; }
    bool isComplete() const { return !clientID.isEmpty() && !clientSecret.isEmpty(); }
};

} // namespace vela
