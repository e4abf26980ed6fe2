#include "platform/threads/Guard.h"
#include "platform/threads/QueueCore.h"
#include "platform/threads/ThreadPool.h"

namespace vela {

namespace {

class ConcurrentQueue : public Queue::Core {
public:
    ConcurrentQueue(const QString& label, Queue::Quality quality)
        : Core(label), pool_(ThreadPool::forQuality(quality)) {}

    void async(Block&& block) override { pool_.runInTurn(std::make_shared<Run>(shared_from_this(), std::move(block))); }

    void sync(const Block& block) override {
        QueueScope scope(this);
        block();
    }

private:
    struct Run : ThreadPool::Job {
        Run(std::shared_ptr<Core> queue, Block&& block) : queue(std::move(queue)), block(std::move(block)) {}
        void run() override {
            QueueScope scope(queue.get());
            runGuarded(block, queue->label);
        }
        const std::shared_ptr<Core> queue;
        const Block block;
    };

    ThreadPool& pool_;
};

} // namespace

std::shared_ptr<Queue::Core> Queue::Core::makeConcurrent(const QString& label, Quality quality) {
    return std::make_shared<ConcurrentQueue>(label, quality);
}

} // namespace vela
