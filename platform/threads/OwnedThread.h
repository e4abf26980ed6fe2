#pragma once

#include "platform/threads/Queue.h"

#include <mutex>
#include <thread>

namespace vela {

// A thread that any thread may wait for, any number of times. From itself it is never waited for: when its own code is
// the last to let go of the owner, it runs to its end alone.
class OwnedThread {
public:
    ~OwnedThread();
    // False, logged, when the system has no thread to give. The block goes with the thread.
    bool start(const QString& name, Block body);
    void join();
    bool isCurrent() const;

private:
    std::mutex joining_;
    std::thread thread_;
};

} // namespace vela
