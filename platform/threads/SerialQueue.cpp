#include "platform/threads/Guard.h"
#include "platform/threads/QueueCore.h"
#include "platform/threads/ThreadPool.h"

#include <condition_variable>
#include <mutex>
#include <vector>

namespace vela {

namespace {

constexpr size_t KeptCapacity = 1024; // of a list that a burst of blocks made long
constexpr size_t CacheLine = 64;

// Where a caller of `sync` waits until the queue lets it run. Used under the queue's mutex.
struct Turn {
    std::condition_variable changed;
    bool isGiven = false;

    void give() {
        isGiven = true;
        changed.notify_one();
    }
    void wait(std::unique_lock<std::mutex>& lock) {
        changed.wait(lock, [this] { return isGiven; });
    }
};

// One block at a time. Whoever sets `isBusy_` runs the blocks: a thread of the pool, or a caller of `sync` for its own
// block. It takes all that came in at once and then needs the mutex only for the next batch.
class SerialQueue : public Queue::Core, public ThreadPool::Job {
public:
    SerialQueue(const QString& label, Queue::Quality quality) : Core(label), pool_(ThreadPool::forQuality(quality)) {}

    void async(Block&& block) override {
        std::unique_lock lock(mutex_);
        incoming_.emplace_back(std::move(block), nullptr);
        if (std::exchange(isBusy_, true)) return;
        lock.unlock();
        startThread();
    }

    void sync(const Block& block) override {
        std::unique_lock lock(mutex_);
        if (std::exchange(isBusy_, true)) {
            Turn turn;
            incoming_.emplace_back(Block(), &turn);
            turn.wait(lock);
        }
        lock.unlock();
        struct PassOn {
            ~PassOn() { queue.passOn(); }
            SerialQueue& queue;
        } passOn{*this};
        QueueScope scope(this);
        block();
    }

    void run() override {
        QueueScope scope(this);
        while (hasNext()) {
            if (giveTurn()) return;
            const Block block = std::move(batch_[next_++].block);
            runGuarded(block, label);
        }
    }

private:
    struct Item {
        Block block;
        Turn* turn; // of a caller of `sync`, who runs the block itself
    };

    void startThread() { pool_.runNow(std::static_pointer_cast<SerialQueue>(shared_from_this())); }

    // Lets the next one in after the block of a `sync`.
    void passOn() {
        if (hasNext() && !giveTurn()) startThread();
    }

    // Whether there is a block to run; when not, the queue is no longer busy.
    bool hasNext() {
        if (next_ < batch_.size()) return true;
        batch_.clear();
        next_ = 0;
        if (batch_.capacity() > KeptCapacity) batch_ = std::vector<Item>();
        std::lock_guard lock(mutex_);
        batch_.swap(incoming_);
        return isBusy_ = !batch_.empty();
    }

    bool giveTurn() {
        Turn* const turn = batch_[next_].turn;
        if (!turn) return false;
        ++next_;
        std::lock_guard lock(mutex_);
        turn->give();
        return true;
    }

    ThreadPool& pool_;
    // Callers write the first group while the worker writes the second: each has cache lines of its own.
    alignas(CacheLine) std::mutex mutex_;
    std::vector<Item> incoming_; // with the mutex, as is isBusy_
    bool isBusy_ = false;
    alignas(CacheLine) std::vector<Item> batch_; // belongs, with next_, to whoever made the queue busy
    size_t next_ = 0;
};

} // namespace

std::shared_ptr<Queue::Core> Queue::Core::makeSerial(const QString& label, Quality quality) {
    return std::make_shared<SerialQueue>(label, quality);
}

} // namespace vela
