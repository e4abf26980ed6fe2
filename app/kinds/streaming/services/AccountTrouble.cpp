#include "app/kinds/streaming/services/AccountTrouble.h"

#include "app/base/shell/preferences/SS_PreferencePaneProtocol.h"
#include "libs/accounts/NMAccountManager.h"
#include "platform/data/Secrets.h"

namespace vela {

static Trouble amongAccounts(const QString& text) {
    return {.text = text, .remedy = "Show Accounts", .mend = [] { selectPrefPane("HYPrefsAccounts"); }};
}

Trouble troubleWithAccount(const Ref<NMAccount>& account, const QString& service) {
    if (account) {
        const QString name = account->serviceName();
        if (!account->isServiceSetUp()) return amongAccounts(name + " is not set up on this computer");
        if (!account->isTokenValid()) return amongAccounts(name + " wants you to sign in again");
        if (!account->isValid()) return amongAccounts("Your account at " + name + " lacks the static RTMP add-on");
        return {};
    }
    if (NMAccountManager::shared().obstacle().is(SecretErrorDomain, SecretsLocked))
        return {.text = "The account is locked in the desktop's key ring", .remedy = "Unlock", .mend = [] {
                    Secrets::shared().askToUnlock();
                }};
    return amongAccounts(service.isEmpty() ? "Not signed in to the chosen account"
                                           : "You are not signed in to " + service);
}

} // namespace vela
