// What the ground floor costs: a million small blocks through a serial queue, and log sites that are switched off.
#include "Ratios.h"
#include "platform/threads/Locks.h"
#include "platform/threads/Log.h"
#include "platform/threads/Queue.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

namespace {

using namespace vela;

constexpr int blockCount = 1'000'000;
constexpr int siteCount = 5'000'000;

// What one would write without a queue.
class PlainWorker {
public:
    ~PlainWorker() {
        async({});
        thread_.join();
    }
    void async(Block block) {
        {
            std::lock_guard lock(mutex_);
            blocks_.push_back(std::move(block));
        }
        added_.notify_one();
    }

private:
    void run() {
        for (;;) {
            std::unique_lock lock(mutex_);
            added_.wait(lock, [this] { return !blocks_.empty(); });
            const Block block = std::move(blocks_.front());
            blocks_.pop_front();
            lock.unlock();
            if (!block) return;
            block();
        }
    }

    std::mutex mutex_;
    std::condition_variable added_;
    std::deque<Block> blocks_;
    std::thread thread_{[this] { run(); }};
};

template <typename Worker> void runBlocks(Worker& worker) {
    int64_t sum = 0;
    Semaphore done;
    for (int i = 0; i < blockCount; ++i) worker.async([&sum, i] { sum += i; });
    worker.async([&done] { done.give(); });
    done.take();
    if (sum != int64_t(blockCount) * (blockCount - 1) / 2) std::abort();
}

} // namespace

int main() {
    const Queue queue("bench");
    PlainWorker worker;
    Ratios queues;
    const int queued = queues.add("a million blocks through a serial queue", [&] { runBlocks(queue); });
    const int plain = queues.add("through a thread, a mutex and a deque", [&] { runBlocks(worker); });
    queues.run(15);

    int64_t level = 1;
    Ratios sites;
    const int silent = sites.add("5 million log sites that are off", [&] {
        for (int i = 0; i < siteCount; ++i) velaLog(LogAudio, 3, QStringLiteral("Buffer %1 of %2").arg(i).arg(level));
    });
    const int compared = sites.add("as many loads and compares", [&] {
        for (int i = 0; i < siteCount; ++i)
            if (__atomic_load_n(&level, __ATOMIC_RELAXED) >= 3) std::abort();
    });
    sites.run(200);

    bool holds = queues.atMost(queued, plain, 1.0);
    holds &= sites.atMost(silent, compared, 1.1);
    return holds ? 0 : 1;
}
