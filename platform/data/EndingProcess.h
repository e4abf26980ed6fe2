#pragma once

#include <sys/types.h>

namespace vela {

// Whether a process that is still there was killed, has crashed or has ended, so that nothing of it runs any more. A
// thread that waits for a silent disk keeps it, with its sockets and locks, until the disk answers. False for one that
// can't be looked at.
bool isEnding(pid_t process);

} // namespace vela
