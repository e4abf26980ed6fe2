#include "libs/mediawriters/NMMOBandwidthEstimator.h"

#include "platform/frames/PixelBuffer.h"

#include <cmath>

namespace vela {

int64_t NMMOBandwidthEstimator::videoBitsPerSecondWithCodec(uint32_t codec, int width, int height,
                                                            const MediaTime& frameDuration) {
    // Bits for a pixel of a frame, from the target rates that are published for these codecs.
    static constexpr struct {
        uint32_t codec;
        double bits;
    } table[] = {{fourCharCode("ap4x"), 8.05}, {fourCharCode("ap4h"), 5.31}, {fourCharCode("apch"), 3.54},
                 {fourCharCode("apcn"), 2.37}, {fourCharCode("apcs"), 1.64}, {fourCharCode("apco"), 0.72},
                 {fourCharCode("avc1"), 0.1},  {fourCharCode("hvc1"), 0.07}, {fourCharCode("muxa"), 0.07},
                 {fourCharCode("mp4v"), 0.2}};
    if (!frameDuration.isNumeric() || frameDuration <= MediaTime::zero()) return -1;
    for (const auto& entry : table) {
        if (entry.codec == codec) return std::llround(entry.bits * width * height / frameDuration.seconds());
    }
    return -1;
}

} // namespace vela
