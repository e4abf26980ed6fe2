#pragma once

#include "platform/object/Object.h"
#include "platform/threads/Queue.h"

namespace vela {

// A queue that belongs to one object. Its label names owner and purpose: "ClassName-0x….name"; without an owner it is
// the name alone.
Queue hy_dispatch_queue_create(const Object* owner, const QString& name = {}, Queue::Kind kind = Queue::Serial);

// Whether the caller runs on that queue already and so must not wait for it.
bool hy_dispatch_is_current_queue(const Queue& queue);

} // namespace vela
