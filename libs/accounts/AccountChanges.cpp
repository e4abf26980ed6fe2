#include "accounts/AccountChanges.h"

#include "accounts/NMAccountConstants.h"
#include "object/NotificationCenter.h"
#include "threads/Queue.h"

namespace vela {

std::vector<Token> observeAccountChanges(const Object* owner, std::function<void()> handler) {
    QStringList names{NMAccountsAccountsDidChangeNotification};
    for (const ProviderTraits& service : allProviders()) names.append(service.accountDidChangeNotificationString);
    names.removeDuplicates();

    std::vector<Token> tokens;
    for (const QString& name : std::as_const(names))
        tokens.push_back(NotificationCenter::shared().observe(
            owner, name, nullptr, [handler](Notification&) { handler(); }, Queue::main()));
    return tokens;
}

} // namespace vela
