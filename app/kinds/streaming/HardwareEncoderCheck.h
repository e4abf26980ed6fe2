#pragma once

#include "platform/threads/HostClock.h"

namespace vela {

// Whether the user keeps streams from the graphics card.
bool isHardwareEncoderDisabled();
// Whether nobody would mind a faulty driver now, which may hold up the whole machine. Main thread.
bool mayTryGraphicsCards(Clock::time_point now = Clock::now());

} // namespace vela
