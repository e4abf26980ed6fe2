#pragma once

#include "platform/threads/Queue.h"

namespace vela {

// A change of the driver's table. It waits its turn among all processes, asks the driver for the lock, and gives it
// back. All of it blocks the thread: the turn without a limit, the driver's two answers for `patience` each.
struct VirtualDriverTransaction {
    enum Outcome {
        Done,
        NoLock,     // nothing was changed
        NotReleased // changed, but the driver did not answer
    };
    enum Semaphore { Create, Use, Destroy };

    // What `error` says of a lost lock or release: 0 when the driver refused, else what its wait ended with.
    long timeout = 0;

    // `change` runs with the lock; `afterwards` when the driver has taken the change in, before others may make theirs.
    Outcome run(Seconds patience, Semaphore semaphore, const Block& change, const Block& afterwards = {});
};

} // namespace vela
