#pragma once

#include "platform/object/Object.h"
#include "platform/threads/Queue.h"

namespace vela {

// While the token lives the screen stays on, and the machine does not go to sleep for want of a user. From any thread,
// without waiting; the desktop may show the reason. `refused` is called on the main thread when nobody promises it.
[[nodiscard]] Token keepAwake(const QString& reason, Block refused);

} // namespace vela
