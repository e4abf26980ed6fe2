#include "platform/audio/AudioConverter.h"

#include "platform/frames/PcmSamples.h"

#include <algorithm>
#include <array>

namespace vela {

namespace {

// Where the samples of one channel lie.
struct Place {
    uint8_t* data = nullptr;
    size_t step = 0;
};

Place placeOf(const AudioStreamDescription& format, const AudioBufferList& list, uint32_t channel) {
    const auto bytes = size_t(pcmSampleBytes(format));
    if (format.isPlanar()) return {static_cast<uint8_t*>(list[channel].data), bytes};
    return {static_cast<uint8_t*>(list[0].data) + channel * bytes, format.bytesPerFrame};
}

bool holds(const AudioStreamDescription& format, const AudioBufferList& list, uint32_t frames) {
    const uint32_t buffers = format.isPlanar() ? format.channelsPerFrame : 1;
    if (list.count < buffers) return false;
    return std::all_of(list.begin(), list.begin() + buffers, [&](const AudioBuffer& buffer) {
        return buffer.data && buffer.byteSize >= uint64_t(frames) * format.bytesPerFrame;
    });
}

} // namespace

std::unique_ptr<AudioConverter> AudioConverter::create(const AudioStreamDescription& from,
                                                       const AudioStreamDescription& to) {
    if (!pcmSampleBytes(from) || !pcmSampleBytes(to)) return nullptr;
    return std::unique_ptr<AudioConverter>(new AudioConverter(from, to));
}

AudioStatus AudioConverter::convert(const AudioBufferList& input, const AudioBufferList& output,
                                    uint32_t frames) const {
    if (!holds(from_, input, frames) || !holds(to_, output, frames)) return AudioBadArgument;
    const uint32_t channels = from_.channelsPerFrame;
    for (uint32_t j = 0; j < to_.channelsPerFrame; ++j) {
        int source = channels == 1 ? 0 : int(j);
        if (!map_.empty()) source = j < map_.size() ? map_[j] : -1;
        const bool isThere = source >= 0 && source < int(channels);
        const Place in = isThere ? placeOf(from_, input, uint32_t(source)) : Place();
        const Place out = placeOf(to_, output, j);
        std::array<float, 512> samples{};
        for (uint32_t at = 0; at < frames; at += samples.size()) {
            const uint32_t count = std::min(frames - at, uint32_t(samples.size()));
            if (isThere) {
                readPcm(from_, in.data + at * in.step, in.step, samples.data(), count);
                cleanSamples(samples.data(), count);
            }
            writePcm(to_, samples.data(), out.data + at * out.step, out.step, count);
        }
    }
    for (uint32_t i = 0; i < (to_.isPlanar() ? to_.channelsPerFrame : 1); ++i)
        output[i].byteSize = frames * to_.bytesPerFrame;
    return AudioOk;
}

} // namespace vela
