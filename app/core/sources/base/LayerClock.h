#pragma once

#include "platform/threads/HostClock.h"

#include <atomic>

namespace vela {

// Lets a source do for each frame only once what several renderers ask of it. Filters and compositions have clocks of
// their own; when the one that is ahead falls silent, another takes over. From any thread; nobody waits.
class LayerClock {
public:
    // True for the first who comes with a time later than any before.
    bool advance(double time);
    // Nobody is the first any more until after that time.
    void skipTo(double time);

private:
    std::atomic<double> last_ = 0, lastAdvance_ = 0; // the second on the host's clock
};

} // namespace vela
