#pragma once

#include "app/core/engines/HYProgramRenderingEngine.h"
#include "platform/threads/HostClock.h"

namespace vela {

// A late picture is delivered again for the slots that it took, at once; one that has not changed comes in its time.
struct LateFrames : HYProgramRenderingEngineDelegate {
    void didRenderFrame(HYProgramRenderingEngine&, const RenderedFrameRef& frame) override {
        constexpr double atOnce = 0.004; // s
        const double now = hostSeconds(), passed = now - std::exchange(delivered, now);
        ++all;
        if (std::exchange(last, frame->pixelBuffer) == frame->pixelBuffer && passed < atOnce) ++late;
    }
    PixelBufferRef last;
    double delivered = 0;
    std::atomic<int> all = 0, late = 0;
};

} // namespace vela
