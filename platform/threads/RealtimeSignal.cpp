#include "platform/threads/RealtimeSignal.h"

#include "platform/threads/ThreadStarter.h"

#include <algorithm>
#include <mutex>
#include <semaphore.h>
#include <thread>
#include <vector>

namespace vela {

struct RealtimeSignal::State {
    Queue queue;
    Block handler;
    enum { Sent = 1, Queued = 2 }; // both until the handler runs
    std::atomic<int> progress{0};
    std::atomic<bool> isOver{false};
};

namespace {

// The one thread that hears all signals and passes them on to their queues. It lives until the program ends.
class Listener {
public:
    using Signal = std::shared_ptr<RealtimeSignal::State>;

    static Listener& shared() {
        static auto* listener = new Listener;
        return *listener;
    }

    void add(Signal signal) {
        std::lock_guard lock(mutex_);
        signals_.push_back(std::move(signal));
    }
    void remove(const Signal& signal) {
        std::lock_guard lock(mutex_);
        std::erase(signals_, signal);
    }
    void wake() { sem_post(&semaphore_); }

private:
    Listener() {
        sem_init(&semaphore_, 0, 0);
        startThread([this] { listen(); }).detach();
    }

    [[noreturn]] void listen() {
        for (;;) {
            sem_wait(&semaphore_);
            std::lock_guard lock(mutex_);
            for (const auto& signal : signals_) {
                int sent = RealtimeSignal::State::Sent;
                if (!signal->progress.compare_exchange_strong(sent, sent | RealtimeSignal::State::Queued)) continue;
                signal->queue.async([signal] {
                    signal->progress.exchange(0); // and see what was written before each `send`
                    if (!signal->isOver) signal->handler();
                });
            }
        }
    }

    sem_t semaphore_;
    std::mutex mutex_;
    std::vector<Signal> signals_;
};

} // namespace

RealtimeSignal::RealtimeSignal(const Queue& queue, Block handler) : state_(std::make_shared<State>()) {
    state_->queue = queue;
    state_->handler = std::move(handler);
    Listener::shared().add(state_);
}

RealtimeSignal::~RealtimeSignal() {
    state_->isOver = true;
    Listener::shared().remove(state_);
}

void RealtimeSignal::send() {
    if (!(state_->progress.fetch_or(State::Sent) & State::Sent)) Listener::shared().wake();
}

} // namespace vela
