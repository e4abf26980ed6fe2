#pragma once

#include "platform/threads/Queue.h"

namespace vela {

// Lives from the start of a writer until it is closed, so that quitting can wait for it. From any thread.
class OpenWriter {
public:
    OpenWriter();
    ~OpenWriter();
    OpenWriter(const OpenWriter&) = delete;

    // False when one is still there after that time.
    static bool waitUntilNone(Seconds timeout);
};

} // namespace vela
