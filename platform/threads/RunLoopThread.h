#pragma once

#include "platform/threads/Queue.h"

namespace vela {

// A named thread that lives on the blocks posted to it, in order. Stopping drains what was posted before.
class RunLoopThread {
public:
    explicit RunLoopThread(const QString& name);
    // Stops and joins; called on the thread itself it only stops.
    ~RunLoopThread();
    RunLoopThread(const RunLoopThread&) = delete;
    RunLoopThread& operator=(const RunLoopThread&) = delete;

    // Appends the block. False once the thread is stopping, and then the block is dropped.
    bool post(Block block);
    // Returns when all that was posted before has run; on the thread itself at once.
    void stop();
    bool isCurrent() const;

private:
    struct State;
    std::shared_ptr<State> state_;
};

} // namespace vela
