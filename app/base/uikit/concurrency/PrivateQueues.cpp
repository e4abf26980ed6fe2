#include "app/base/uikit/concurrency/PrivateQueues.h"

namespace vela {

Queue hy_dispatch_queue_create(const Object* owner, const QString& name, Queue::Kind kind) {
    return Queue(owner ? owner->instanceName(name) : name, kind);
}

bool hy_dispatch_is_current_queue(const Queue& queue) {
    return queue && queue.isCurrent();
}

} // namespace vela
