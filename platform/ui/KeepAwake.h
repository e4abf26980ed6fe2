#pragma once

#include "platform/object/Object.h"
#include "platform/threads/Queue.h"

namespace vela {

// While the token lives the screen stays on, and the machine does not go to sleep for want of a user, be it this one or
// another. From any thread, without waiting; the desktop may show the reason. `refused` is called on the main thread
// when nobody promises to keep the screen on. Parts of the desktop that start later are asked, too, within that time.
[[nodiscard]] Token keepAwake(const QString& reason, Block refused, Seconds betweenLooks = Seconds(30));

} // namespace vela
