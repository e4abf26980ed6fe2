#include "libs/accounts/AccountChanges.h"

#include "libs/accounts/NMAccountConstants.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Queue.h"

namespace vela {

QStringList accountChangeNotifications() {
    QStringList names{NMAccountsAccountsDidChangeNotification};
    for (const ProviderTraits& service : allProviders()) names.append(service.accountDidChangeNotificationString);
    names.removeDuplicates();
    return names;
}

std::vector<Token> observeAccountChanges(const Object* owner, std::function<void()> handler) {
    std::vector<Token> tokens;
    for (const QString& name : accountChangeNotifications())
        tokens.push_back(NotificationCenter::shared().observe(
            owner, name, nullptr, [handler](Notification&) { handler(); }, Queue::main()));
    return tokens;
}

} // namespace vela
