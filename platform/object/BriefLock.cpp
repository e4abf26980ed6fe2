#include "platform/object/BriefLock.h"

#include <chrono>
#include <thread>

namespace vela {

void BriefLock::wait() {
    for (int tries = 0; isTaken_.exchange(true, std::memory_order_acquire); ++tries)
        if (tries > 100) std::this_thread::sleep_for(std::chrono::microseconds(10));
}

} // namespace vela
