#pragma once

#include "app/core/engines/HYProgramRenderingEngine.h"

namespace vela {

// A late picture is delivered again for the slots that it took.
struct LateFrames : HYProgramRenderingEngineDelegate {
    void didRenderFrame(HYProgramRenderingEngine&, const RenderedFrameRef& frame) override {
        ++all;
        if (std::exchange(last, frame->pixelBuffer) == frame->pixelBuffer) ++late;
    }
    PixelBufferRef last;
    std::atomic<int> all = 0, late = 0;
};

} // namespace vela
