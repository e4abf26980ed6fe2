#include "platform/threads/AlarmClock.h"
#include "platform/threads/MainTurn.h"

namespace vela {

constexpr auto ShortestInterval = std::chrono::microseconds(100);

struct Timer::State : std::enable_shared_from_this<State> {
    State(const Queue& queue, Clock::duration interval, Block block, Clock::duration first, Clock::duration leeway)
        : queue(queue),
          interval(interval),
          leeway(leeway),
          due(Clock::now() + first),
          block(std::make_shared<const Block>(std::move(block))) {}

    // With the mutex held.
    void arm() {
        isArmed = true;
        auto time = due;
        // Timers of the same leeway ring together, at the multiples of it.
        if (leeway.count() > 0)
            time += leeway - Clock::duration(1) - (time.time_since_epoch() - Clock::duration(1)) % leeway;
        AlarmClock::shared().at(time, [weak = weak_from_this()] {
            if (auto state = weak.lock()) state->ring();
        });
    }

    void ring() {
        std::lock_guard lock(mutex);
        isArmed = false;
        if (!block || suspensions > 0) return; // resume() arms it again
        if (wanted++ == 0) callSoon();
        if (isRepeating()) armNext();
    }

    // For the next time of the grid that is still to come.
    void armNext() {
        if (const auto late = Clock::now() - due; late.count() >= 0) due += interval * (late / interval + 1);
        arm();
    }

    void callSoon() {
        queue.async([state = shared_from_this()] { state->call(); });
    }

    void call() {
        struct Done {
            ~Done() { state.called(); }
            State& state;
        } done{*this};
        std::shared_ptr<const Block> current;
        {
            std::lock_guard lock(mutex);
            if (suspensions == 0) current = isRepeating() ? block : std::move(block);
        }
        if (!current) return;
        const MainTurn turn(*current);
        (*current)();
    }

    // Due again during the call: any number of times make one more.
    void called() {
        std::lock_guard lock(mutex);
        wanted = wanted > 1;
        if (wanted) callSoon();
    }

    bool isRepeating() const { return interval.count() > 0; }

    const Queue queue;
    const Clock::duration interval, leeway;
    std::mutex mutex; // for all below
    Clock::time_point due;
    std::shared_ptr<const Block> block; // none when it is over
    int suspensions = 0, wanted = 0;
    bool isArmed = false;
};

Timer::Timer(const Queue& queue, Seconds interval, Block block, Seconds first, Seconds leeway)
    : state_(std::make_shared<State>(queue, std::max<Clock::duration>(clockSpan(interval), ShortestInterval),
                                     std::move(block), clockSpan(first.count() < 0 ? interval : first),
                                     clockSpan(leeway))) {
    std::lock_guard lock(state_->mutex);
    state_->arm();
}

Timer Timer::once(const Queue& queue, Seconds delay, Block block) {
    Timer timer;
    timer.state_ =
        std::make_shared<State>(queue, Clock::duration(0), std::move(block), clockSpan(delay), Clock::duration(0));
    std::lock_guard lock(timer.state_->mutex);
    timer.state_->arm();
    return timer;
}

Timer& Timer::operator=(Timer&& other) noexcept {
    if (this == &other) return *this;
    cancel();
    state_ = std::move(other.state_);
    return *this;
}

Timer::~Timer() {
    cancel();
}

void Timer::suspend() {
    if (!state_) return;
    std::lock_guard lock(state_->mutex);
    ++state_->suspensions;
}

void Timer::resume() {
    if (!state_) return;
    std::lock_guard lock(state_->mutex);
    if (state_->suspensions == 0 || --state_->suspensions > 0 || state_->isArmed || !state_->block) return;
    if (state_->isRepeating())
        state_->armNext();
    else
        state_->arm();
}

void Timer::cancel() {
    if (!state_) return;
    std::shared_ptr<const Block> released; // after the mutex
    std::lock_guard lock(state_->mutex);
    released = std::move(state_->block);
}

bool Timer::isActive() const {
    if (!state_) return false;
    std::lock_guard lock(state_->mutex);
    return state_->block != nullptr;
}

} // namespace vela
