#pragma once

#include "platform/threads/Queue.h"

namespace vela {

// Hands the work on frames to one thread or serial queue, two at most at a time, and never makes the producer wait.
// When both slots are taken a new frame takes the place of the one that is waiting: the last picture of a producer that
// then falls silent always arrives. Safe from any thread.
class FrameSlots {
public:
    explicit FrameSlots(std::function<void(Block)> worker);

    // False when another frame was dropped for this one.
    bool offer(Block work);

private:
    struct State;
    const std::function<void(Block)> worker_;
    const std::shared_ptr<State> state_;
};

} // namespace vela
