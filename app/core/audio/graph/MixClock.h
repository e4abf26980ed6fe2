#pragma once

#include <atomic>
#include <cstdint>

namespace vela {

// Where the engine's mixes are in time, for those who read them. Written by the engine's real-time thread, read from
// any. Sample times begin at 0 with each start of the engine.
struct MixClock {
    std::atomic<uint64_t> firstHostTime{0}; // of sample time 0; 0 while the engine has not rendered yet
    std::atomic<int64_t> sampleTime{0};     // at which the latest buffer begins
    std::atomic<uint32_t> bufferFrameSize{0};
};

} // namespace vela
