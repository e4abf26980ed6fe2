#pragma once

#include "platform/data/FileDescriptor.h"
#include "platform/threads/Queue.h"

namespace vela {

// Lets any thread end another's waiting for a file. It goes on ringing until it is reset.
class Alarm {
public:
    enum Woken { Readable, TimedOut, Rung };

    Alarm();
    void ring();
    void reset();
    // A file that has failed counts as readable; -1 is none.
    Woken wait(int descriptor, Seconds timeout) const;
    // Readable while it rings.
    int descriptor() const { return event_; }

private:
    FileDescriptor event_;
};

} // namespace vela
