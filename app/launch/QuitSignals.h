#pragma once

#include <functional>

namespace vela {

// Calls the handler on the main thread when the system, or a key in the terminal, asks the process to end. A second
// request ends it at once. That key copies elsewhere, so on air the first one only tells in the terminal what it would
// do. A terminal that is closed ends nothing. Once, when the event loop is there.
void handleQuitSignals(std::function<void()> quit, std::function<bool()> isOnAir);

} // namespace vela
