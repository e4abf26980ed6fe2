#include "platform/threads/QueueCore.h"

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

} // namespace vela
