#pragma once

#include "platform/object/Object.h"

namespace vela {

// The names of all notifications that tell of a change of accounts. They are posted on any thread.
QStringList accountChangeNotifications();

// Calls the handler on the main thread, a little later, whenever an account of any service has come, gone or changed;
// while the owner and the tokens live.
[[nodiscard]] std::vector<Token> observeAccountChanges(const Object* owner, std::function<void()> handler);

} // namespace vela
