#include "libs/accounts/NMWebServiceClientCredentials.h"

#include <QMap>

namespace vela {

namespace {

// Filled before `main` begins.
QMap<NMWebServiceProvider, AccountClass>& accountClasses() {
    static QMap<NMWebServiceProvider, AccountClass> classes;
    return classes;
}

} // namespace

AccountClass accountClassFor(NMWebServiceProvider provider) {
    return accountClasses().value(provider);
}

bool setAccountClass(NMWebServiceProvider provider, AccountClass accountClass) {
    accountClasses().insert(provider, std::move(accountClass));
    return true;
}

} // namespace vela
