#include "platform/threads/Queue.h"

#include "platform/threads/AlarmClock.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/QueueCore.h"

namespace vela {

Queue::Queue(const QString& label, Kind kind, Quality quality)
    : core_(kind == Serial ? Core::makeSerial(label, quality) : Core::makeConcurrent(label, quality)) {}

Queue Queue::main() {
    return Queue(Core::makeMain());
}

Queue Queue::global(Quality quality) {
    static const auto& queues = *new std::array{
        Queue("global.userInteractive", Concurrent, Quality::UserInteractive),
        Queue("global.userInitiated", Concurrent, Quality::UserInitiated),
        Queue("global.default", Concurrent, Quality::Default),
        Queue("global.utility", Concurrent, Quality::Utility),
        Queue("global.background", Concurrent, Quality::Background),
    };
    return queues[size_t(quality)];
}

void Queue::async(Block block) const {
    core_->async(std::move(block));
}

void Queue::sync(const Block& block) const {
    if (isCurrent()) return block();
    core_->sync(block);
}

void Queue::after(Seconds delay, Block block) const {
    AlarmClock::shared().at(Clock::now() + clockSpan(delay),
                            [queue = *this, block = std::move(block)]() mutable { queue.async(std::move(block)); });
}

bool Queue::isCurrent() const {
    return core_->isCurrent();
}

QString Queue::label() const {
    return core_->label;
}

} // namespace vela
