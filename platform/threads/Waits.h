#pragma once

#include "platform/threads/Queue.h"

#include <source_location>

namespace vela {

// Told by whoever is about to wait for a disk, a device or another thread: the longest that this may take. A turn of
// the main thread has a fifth of a second: who asks for more there breaks a promise, as in ThreadChecks.h, however
// quick all was this time. What is known to ask for more stands in Waits.cpp. Elsewhere it does nothing.
void mayWait(Seconds atMost, std::source_location place = std::source_location::current());

} // namespace vela
