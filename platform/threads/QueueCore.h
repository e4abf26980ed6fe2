#pragma once

#include "platform/threads/Queue.h"

namespace vela {

// What a Queue names. A kind of queue is a subclass of its own.
class Queue::Core : public std::enable_shared_from_this<Queue::Core> {
public:
    explicit Core(const QString& label) : label(label) {}
    virtual ~Core() = default;

    virtual void async(Block&& block) = 0;
    // Only called when the queue is not current.
    virtual void sync(const Block& block) = 0;
    virtual bool isCurrent() const;

    const QString label;

    static std::shared_ptr<Core> makeSerial(const QString& label, Quality quality);
    static std::shared_ptr<Core> makeConcurrent(const QString& label, Quality quality);
    static std::shared_ptr<Core> makeMain();
};

// The queues that the code on this thread runs on: one scope for each block, and a link to those of the thread that
// waits for the block.
class QueueScope {
public:
    explicit QueueScope(const Queue::Core* core, const QueueScope* waiting = nullptr);
    ~QueueScope();
    QueueScope(const QueueScope&) = delete;

    static const QueueScope* current();
    static bool holds(const QueueScope* scope, const Queue::Core* core);

private:
    const Queue::Core* const core_;
    const QueueScope* const outer_;
    const QueueScope* const waiting_;
};

} // namespace vela
