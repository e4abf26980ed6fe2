#pragma once

#include "platform/threads/Queue.h"

namespace vela {

// Calls a block on a thread of its own, on a grid of absolute times that never drifts. A tick that is already past when
// it comes due is reported to the skipping block instead. Both get the tick's host time.
class HYPreciseTimer {
public:
    using Tick = std::function<void(uint64_t due)>;

    // An interval of 0 or less makes a timer that never starts.
    HYPreciseTimer(double interval, Tick scheduledBlock, Tick skippingBlock = {}, const QString& threadName = {});
    ~HYPreciseTimer();
    HYPreciseTimer(const HYPreciseTimer&) = delete;

    // 0; or -1, and nothing changes, without a block or while running.
    int scheduleBlock(Tick scheduledBlock, Tick skippingBlock = {});
    bool startTimer();
    // Waits for the thread to end. -1 when not running. Not to be called from the timer's own blocks.
    int stopTimerSync();
    // Returns at once; isRunning turns false when the thread has ended.
    void stopTimer();
    bool isRunning() const;
    // At rest, until it stops, the timer wakes for each third tick only. When the rest ends, the last tick that was
    // slept over is called before this returns. Not to be called from the timer's own blocks, nor by two at a time.
    void setResting(bool rests);

private:
    struct State;
    std::shared_ptr<State> state_;
    double interval_;
    QString threadName_;
    Tick scheduledBlock_, skippingBlock_;
};

} // namespace vela
