#pragma once

#include "platform/threads/Queue.h"
#include "platform/threads/ThisThread.h"

#include <sys/types.h>

namespace vela {

// Asks the desktop's service for such wishes to favour a thread of this process over ordinary ones, which a user may
// not do himself. Returns at once; the service takes its time, and may be missing. It has few places for all programs
// of a user, the sound server among them: helpers and guests leave most of them to our own sound, clocks and program,
// and the rest of a call gets none. Who is refused a place, or loses it as all do when the machine has slept, is asked
// for again after `patience`, until the thread ends or gives up.
void askForHighPriority(pid_t thread, RealtimeWork work, Seconds patience = Seconds(20));
// For a thread that goes on to do something else. Its place is free for another one.
void giveUpHighPriority(pid_t thread);

// How many helpers can be favoured. The picture on air waits for each one that has begun, so there must be no others.
int helperPlaces();

} // namespace vela
