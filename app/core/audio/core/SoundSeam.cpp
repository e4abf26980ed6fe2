#include "app/core/audio/core/SoundSeam.h"

#include <algorithm>
#include <cstring>

namespace vela {

namespace {

constexpr uint32_t Slope = 64; // frames

} // namespace

bool SoundSeam::fill(const AudioBufferList& buffers, uint32_t done, uint32_t frames) {
    bool isHeard = done > 0;
    for (uint32_t i = 0; i < buffers.count; ++i) {
        float *samples = buffers[i].samples(), &last = last_[i % last_.size()];
        for (uint32_t f = 0; isOpen_ && f < std::min(done, Slope); ++f)
            samples[f] = last + (samples[f] - last) * float(f + 1) / Slope;
        if (done) last = samples[done - 1];
        isHeard = isHeard || last != 0;
        const uint32_t end = std::min(frames, done + Slope);
        for (uint32_t f = done; f < end; ++f) samples[f] = last * (1 - float(f - done + 1) / Slope);
        std::memset(samples + end, 0, (frames - end) * sizeof(float));
        last = samples[frames - 1];
    }
    isOpen_ = done < frames;
    return isHeard;
}

} // namespace vela
