#include "platform/threads/ThreadStarter.h"

#include "platform/threads/ThisThread.h"

#include <atomic>
#include <condition_variable>
#include <deque>
#include <future>
#include <sys/resource.h>
#include <unistd.h>

namespace vela {

namespace {

int ownNiceness() {
    return getpriority(PRIO_PROCESS, id_t(gettid()));
}

// A thread that keeps the ordinary priority, and starts others for those who have given it up.
class Starter {
public:
    Starter() {
        std::thread([this] { serve(); }).detach();
    }

    std::thread start(std::function<void()> body) {
        std::unique_lock lock(mutex_);
        auto started = wishes_.emplace_back([&body] { return std::thread(std::move(body)); }).get_future();
        lock.unlock();
        wished_.notify_one();
        return started.get();
    }

    const int niceness = ownNiceness();

private:
    void serve() {
        nameThread("ThreadStarter");
        for (;;) {
            std::unique_lock lock(mutex_);
            wished_.wait(lock, [this] { return !wishes_.empty(); });
            auto wish = std::move(wishes_.front());
            wishes_.pop_front();
            lock.unlock();
            wish();
        }
    }

    std::mutex mutex_;
    std::condition_variable wished_;
    std::deque<std::packaged_task<std::thread()>> wishes_;
};

std::atomic<Starter*> starter{nullptr}; // from the first lowered thread on, until the process ends

} // namespace

std::thread startThread(std::function<void()> body) {
    Starter* const other = starter;
    return other && ownNiceness() > other->niceness ? other->start(std::move(body)) : std::thread(std::move(body));
}

void lowerThreadPriority(int niceness) {
    try {
        static Starter* const made = starter = new Starter;
        setpriority(PRIO_PROCESS, id_t(gettid()), made->niceness + niceness);
    } catch (const std::system_error&) { // without a starter the thread stays as it is
    }
}

} // namespace vela
