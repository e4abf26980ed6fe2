#pragma once

#include "platform/threads/Queue.h"

namespace vela {

// Lets a real-time thread ask for work elsewhere. Several calls of `send` before the handler runs make one call of it.
class RealtimeSignal {
public:
    RealtimeSignal(const Queue& queue, Block handler);
    // No call begins after that; one that is running may still finish.
    ~RealtimeSignal();
    RealtimeSignal(const RealtimeSignal&) = delete;
    RealtimeSignal& operator=(const RealtimeSignal&) = delete;

    // Neither waits, locks nor allocates.
    void send();

    struct State;

private:
    std::shared_ptr<State> state_;
};

} // namespace vela
