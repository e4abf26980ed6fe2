#include "platform/threads/QueueCore.h"

#include "platform/threads/Locks.h"

namespace vela {

namespace {
thread_local const QueueScope* innermost = nullptr;
}

QueueScope::QueueScope(const Queue::Core* core, const QueueScope* waiting)
    : core_(core), outer_(innermost), waiting_(waiting) {
    innermost = this;
}

QueueScope::~QueueScope() {
    innermost = outer_;
}

const QueueScope* QueueScope::current() {
    return innermost;
}

bool QueueScope::holds(const QueueScope* scope, const Queue::Core* core) {
    for (; scope; scope = scope->outer_)
        if (scope->core_ == core || holds(scope->waiting_, core)) return true;
    return false;
}

bool Queue::Core::isCurrent() const {
    return QueueScope::holds(innermost, this);
}

bool runElsewhere(const Queue::Core* core, const Block& block, const std::function<bool(Block)>& post) {
    const QueueScope* const waiting = innermost;
    std::exception_ptr error;
    Semaphore done;
    const bool isPosted = post([&] {
        try {
            QueueScope scope(core, waiting);
            block();
        } catch (...) {
            error = std::current_exception();
        }
        done.give();
    });
    if (!isPosted) return false;
    done.take();
    if (error) std::rethrow_exception(error);
    return true;
}

} // namespace vela
