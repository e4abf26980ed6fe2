#include "threads/RealtimeSignal.h"

#include <algorithm>
#include <mutex>
#include <semaphore.h>
#include <thread>
#include <vector>

namespace vela {

struct RealtimeSignal::State {
    Queue queue;
    Block handler;
    std::atomic<bool> isSent{false};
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
        std::thread([this] { listen(); }).detach();
    }

    [[noreturn]] void listen() {
        for (;;) {
            sem_wait(&semaphore_);
            std::lock_guard lock(mutex_);
            for (const auto& signal : signals_) {
                if (!signal->isSent.exchange(false)) continue;
                signal->queue.async([signal] {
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
    if (!state_->isSent.exchange(true)) Listener::shared().wake();
}

} // namespace vela
