#pragma once

#include <sys/types.h>

namespace vela {

// Asks the desktop's service for such wishes to favour a thread of this process over ordinary ones, which a user may
// not do himself. Returns at once; the service takes its time, and may be missing.
void askForHighPriority(pid_t thread);

} // namespace vela
