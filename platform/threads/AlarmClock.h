#pragma once

#include "platform/threads/HostClock.h"
#include "platform/threads/Queue.h"

#include <condition_variable>
#include <map>
#include <mutex>

namespace vela {

// One thread that calls blocks at their times, in the order of these and, for equal ones, of the requests. The blocks
// must be short: they hand the work to a queue.
class AlarmClock {
public:
    static AlarmClock& shared();
    void at(Clock::time_point due, Block block);

private:
    AlarmClock();
    void run();

    std::mutex mutex_;
    std::condition_variable changed_;
    std::multimap<Clock::time_point, Block> alarms_;
};

} // namespace vela
