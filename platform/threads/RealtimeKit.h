#pragma once

#include "platform/threads/Queue.h"
#include "platform/threads/ThisThread.h"

#include <sys/types.h>

namespace vela {

// Asks the desktop's service for such wishes to favour a thread of this process over ordinary ones, which a user may
// not do himself. Returns at once; the service takes its time, and may be missing. It has few places for all programs
// of a user, the sound server among them: helpers and calls leave most of them to our own sound, clocks and program.
// Who is refused a place is asked for again after `patience`, but for calls, whose threads go on to do something else.
void askForHighPriority(pid_t thread, RealtimeWork work, Seconds patience = Seconds(20));

// How many helpers can be favoured. The picture on air waits for each one that has begun, so there must be no others.
int helperPlaces();

} // namespace vela
