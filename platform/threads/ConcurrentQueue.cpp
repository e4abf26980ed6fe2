#include "platform/threads/Guard.h"
#include "platform/threads/QueueCore.h"
#include "platform/threads/ThreadPool.h"

#include <deque>

namespace vela {

namespace {

// Blocks are let in by their order: any number at once, a barrier alone.
class ConcurrentQueue : public Queue::Core, public ThreadPool::Job {
public:
    ConcurrentQueue(const QString& label, Queue::Quality quality)
        : Core(label), pool_(ThreadPool::forQuality(quality)) {}

    void async(Block&& block, bool isBarrier) override {
        std::lock_guard lock(mutex_);
        waiting_.push_back({std::move(block), nullptr, isBarrier});
        letIn();
    }

    void sync(const Block& block, bool isBarrier) override {
        std::unique_lock lock(mutex_);
        Turn turn;
        waiting_.push_back({{}, &turn, isBarrier});
        letIn();
        turn.wait(lock);
        lock.unlock();
        struct Leave {
            ~Leave() { queue.leave(); }
            ConcurrentQueue& queue;
        } leave{*this};
        QueueScope scope(this);
        block();
    }

    bool isExclusive() override {
        std::lock_guard lock(mutex_);
        return isBarred_;
    }

    void run() override {
        {
            std::unique_lock lock(mutex_);
            const Block block = std::move(admitted_.front());
            admitted_.pop_front();
            lock.unlock();
            QueueScope scope(this);
            runGuarded(block, label);
        }
        leave();
    }

private:
    struct Item {
        Block block;
        Turn* turn; // of a caller of `sync`, who runs the block itself
        bool isBarrier;
    };

    void letIn() {
        while (!waiting_.empty() && !isBarred_ && !(waiting_.front().isBarrier && inside_ > 0)) {
            Item item = std::move(waiting_.front());
            waiting_.pop_front();
            ++inside_;
            isBarred_ = item.isBarrier;
            if (item.turn) {
                item.turn->give();
            } else {
                admitted_.push_back(std::move(item.block));
                pool_.runInTurn(std::static_pointer_cast<ConcurrentQueue>(shared_from_this()));
            }
        }
    }

    void leave() {
        std::lock_guard lock(mutex_);
        --inside_;
        isBarred_ = false;
        letIn();
    }

    ThreadPool& pool_;
    std::mutex mutex_; // for all below
    std::deque<Item> waiting_;
    std::deque<Block> admitted_; // each has a job in the pool
    size_t inside_ = 0;          // blocks admitted and not done
    bool isBarred_ = false;      // one of them is a barrier
};

} // namespace

std::shared_ptr<Queue::Core> Queue::Core::makeConcurrent(const QString& label, Quality quality) {
    return std::make_shared<ConcurrentQueue>(label, quality);
}

} // namespace vela
