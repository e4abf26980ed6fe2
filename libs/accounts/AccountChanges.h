#pragma once

#include "object/Object.h"

namespace vela {

// Calls the handler on the main thread, a little later, whenever an account of any service has come, gone or changed;
// while the owner and the tokens live.
[[nodiscard]] std::vector<Token> observeAccountChanges(const Object* owner, std::function<void()> handler);

} // namespace vela
