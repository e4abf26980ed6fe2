#include "platform/threads/PreciseTimer.h"

#include "platform/threads/Guard.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/OwnedThread.h"
#include "platform/threads/ThisThread.h"

#include <algorithm>
#include <cmath>
#include <condition_variable>
#include <mutex>
#include <utility>

namespace vela {

namespace {

constexpr std::chrono::milliseconds Patience{200}; // with a thread that gets no processor

} // namespace

struct HYPreciseTimer::State {
    // Waits for the tick, at rest for a later one, and leaves in `tick` which it was; false when the timer is to stop.
    bool waitFor(uint64_t& tick, const auto& dueAt) {
        const auto timeOf = [&](uint64_t which) { return Clock::time_point(std::chrono::nanoseconds(dueAt(which))); };
        std::unique_lock lock(mutex);
        if (rests) isAtRest = true;
        if (isAtRest) {
            changed.wait_until(lock, timeOf(tick + 2), [this] { return isStopping || !rests; });
            while (hostTime() >= dueAt(tick + 1)) ++tick;
            if (hostTime() >= dueAt(tick)) return !isStopping;
        }
        if (std::exchange(isAtRest, false)) changed.notify_all();
        return !changed.wait_until(lock, timeOf(tick), [this] { return isStopping; });
    }

    void setResting(bool wanted) {
        std::unique_lock lock(mutex);
        rests = wanted;
        if (rests) return;
        changed.notify_all();
        changed.wait_for(lock, Patience, [this] { return isStopping || !isAtRest; });
    }

    // Each tick's time is counted from the first one: a step of whole nanoseconds would drift. A tick allocates
    // nothing.
    void run(const QString& name, double step, const Tick& scheduled, const Tick& skipping) {
        makeThreadRealtime();
        const uint64_t begin = hostTime();
        uint64_t tick = 0;
        const auto dueAt = [&](uint64_t which) { return begin + uint64_t(std::llround(double(which) * step)); };
        const auto due = [&] { return dueAt(tick); };
        do {
            runGuarded([&] { scheduled(due()); }, name);
            for (++tick; !isAtRest && hostTime() > due(); ++tick)
                if (skipping) runGuarded([&] { skipping(due()); }, name);
        } while (waitFor(tick, dueAt));
    }

    void stop() {
        std::lock_guard lock(mutex);
        isStopping = true;
        changed.notify_all();
    }

    void join() {
        thread.join();
        isRunning = false;
    }

    std::mutex mutex;
    std::condition_variable changed;
    bool isStopping = false;
    bool rests = false;    // as wanted
    bool isAtRest = false; // until the thread, which alone changes it, has made up for what it slept over
    std::atomic<bool> isRunning{false};
    OwnedThread thread;
};

HYPreciseTimer::HYPreciseTimer(double interval, Tick scheduledBlock, Tick skippingBlock, const QString& threadName)
    : interval_(interval), threadName_(threadName.isEmpty() ? "HYPreciseTimer" : threadName) {
    scheduleBlock(std::move(scheduledBlock), std::move(skippingBlock));
}

HYPreciseTimer::~HYPreciseTimer() {
    stopTimerSync();
}

int HYPreciseTimer::scheduleBlock(Tick scheduledBlock, Tick skippingBlock) {
    if (!scheduledBlock || isRunning()) return -1;
    scheduledBlock_ = std::move(scheduledBlock);
    skippingBlock_ = std::move(skippingBlock);
    return 0;
}

bool HYPreciseTimer::startTimer() {
    const double step = std::min(interval_ * 1e9, 1e18); // ns
    if (!(step >= 1) || !scheduledBlock_ || isRunning()) return false;
    state_ = std::make_shared<State>(); // a new one each time: nothing of an earlier run can stop this one
    state_->isRunning = true;
    const auto run = [state = state_, name = threadName_, step, scheduled = scheduledBlock_,
                      skipping = skippingBlock_] { state->run(name, step, scheduled, skipping); };
    if (!state_->thread.start(threadName_, run)) state_->isRunning = false;
    return isRunning();
}

int HYPreciseTimer::stopTimerSync() {
    if (!isRunning()) return -1;
    state_->stop();
    state_->join();
    return 0;
}

void HYPreciseTimer::stopTimer() {
    if (!isRunning()) return;
    state_->stop();
    Queue::global().async([state = state_] { state->join(); });
}

void HYPreciseTimer::setResting(bool rests) {
    if (isRunning()) state_->setResting(rests);
}

bool HYPreciseTimer::isRunning() const {
    return state_ && state_->isRunning;
}

} // namespace vela
