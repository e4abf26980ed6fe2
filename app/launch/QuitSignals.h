#pragma once

#include <functional>

namespace vela {

// Calls the handler on the main thread when the system, or a key in the terminal, asks the process to end. The system
// may ask again and again while recordings are being closed: it has another signal for what must end at once. The key
// does that when it is pressed once more. It copies elsewhere, so on air the first one only tells in the terminal what
// it would do. A terminal that is closed ends nothing. Once, when the event loop is there.
void handleQuitSignals(std::function<void()> quit, std::function<bool()> isOnAir);

} // namespace vela
