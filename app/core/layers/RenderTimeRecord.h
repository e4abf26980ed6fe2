#pragma once

#include "app/base/uikit/values/HYMovingAverage.h"

#include <array>
#include <atomic>
#include <cstdint>

namespace vela {

// How long a layer took in its last frames, in ticks of the host clock. The program thread writes and never waits;
// anybody may read.
class RenderTimeRecord {
public:
    static constexpr unsigned length = 120;

    void setTimeRequiredToRender(uint64_t ticks) {
        const uint64_t next = newest_ + 1;
        times_[next % length] = ticks;
        newest_ = next;
    }
    uint64_t timeRequiredToRender() const { return timeRequiredToRenderFrame(0); }
    // 0 is the newest frame.
    uint64_t timeRequiredToRenderFrame(unsigned framesBack) const {
        return framesBack < length ? times_[(newest_ + length - framesBack) % length].load() : 0;
    }
    // Of the newest times at the last 8 calls. Main thread.
    uint64_t averagedTimeRequiredToRender() { return uint64_t(average_.averageWith(double(timeRequiredToRender()))); }

private:
    std::array<std::atomic<uint64_t>, length> times_{};
    std::atomic<uint64_t> newest_ = 0;
    HYMovingAverage average_{8};
};

} // namespace vela
