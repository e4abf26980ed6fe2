#include "platform/frames/AudioFormat.h"

#include "platform/frames/PixelBuffer.h"

namespace vela {

namespace {
constexpr uint32_t linearPcm = fourCharCode("lpcm");
}

AudioStreamDescription AudioStreamDescription::planarFloat(double sampleRate, int channels) {
    AudioStreamDescription format = interleaved(sampleRate, 1, 32, true);
    format.flags |= Planar;
    format.channelsPerFrame = uint32_t(channels);
    return format;
}

AudioStreamDescription AudioStreamDescription::interleaved(double sampleRate, int channels, int bits, bool isFloat) {
    AudioStreamDescription format;
    format.sampleRate = sampleRate;
    format.formatId = linearPcm;
    format.flags = Packed | (isFloat ? Float : SignedInteger);
    format.framesPerPacket = 1;
    format.bytesPerFrame = format.bytesPerPacket = uint32_t(channels * ((bits + 7) / 8));
    format.channelsPerFrame = uint32_t(channels);
    format.bitsPerChannel = uint32_t(bits);
    return format;
}

bool AudioStreamDescription::isPcm() const {
    return formatId == linearPcm;
}

} // namespace vela
