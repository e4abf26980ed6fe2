#pragma once

#include "platform/frames/SampleBuffer.h"

namespace vela {

// Makes two whole pictures of each one that a camera or card sends as two fields, which were taken one after the other.
// What stands still keeps all its rows. It waits for no later picture; films and streams have time for that, and go
// through `Deinterlacer` in platform/media. Use it from one thread at a time.
class FieldSeparator {
public:
    // That of the first field. A picture without fields comes back as it is.
    SampleBufferRef first(const SampleBufferRef& sample);
    // That of the second field, which is due when the first one has lasted. Null when there is none.
    SampleBufferRef second() const;

private:
    SampleBufferRef pictureOf(bool isSecond) const;
    SampleBufferRef now_, before_; // as they were sent
};

} // namespace vela
