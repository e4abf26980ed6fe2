#include "platform/threads/Processors.h"

#include <algorithm>
#include <sched.h>
#include <thread>
#include <unistd.h>

namespace vela {

int processorCount() {
    static const int count = [] {
        cpu_set_t usable; // of the process, whatever this thread is bound to
        if (sched_getaffinity(getpid(), sizeof usable, &usable) == 0) return CPU_COUNT(&usable);
        return int(std::thread::hardware_concurrency()); // more than the set has room for
    }();
    return std::max(1, count);
}

} // namespace vela
