#pragma once

#include <mutex>

namespace vela {

// From now on whoever holds the mutex runs at the priority of the most urgent thread that waits for it. Otherwise a
// thread in real time waits as long as a busy machine keeps an ordinary holder waiting. For a mutex that is still
// unused.
void inheritPriority(std::mutex& mutex);

} // namespace vela
