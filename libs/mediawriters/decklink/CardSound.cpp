#include "libs/mediawriters/decklink/CardSound.h"

#include "platform/frames/PcmSamples.h"
#include "platform/media/Resampling.h"

extern "C" {
#include <libavutil/channel_layout.h>
#include <libswresample/swresample.h>
}

namespace vela {

SampleBufferRef CardSound::convert(const SampleBuffer& piece, double zero) {
    constexpr int sides = 2;
    const auto floats = piece.channel(0) ? nullptr : piece.toPlanarFloat();
    const SampleBuffer& planar = floats ? *floats : piece;
    if (!planar.channel(0)) return nullptr;
    if (const AudioStreamDescription& from = planar.format->audio; from != from_) {
        AVChannelLayout layout = {};
        av_channel_layout_default(&layout, int(from.channelsPerFrame));
        auto made = makeResampler(int(from.sampleRate), AV_SAMPLE_FMT_FLTP, layout, int(format_.sampleRate), sides);
        if (!made) return nullptr;
        resampler_ = std::move(*made);
        from_ = from;
        position_ = std::llround((zero + piece.presentationTime().seconds()) * format_.sampleRate);
    }

    std::vector<const uint8_t*> inputs;
    for (int channel = 0; channel < int(from_.channelsPerFrame); ++channel)
        inputs.push_back(reinterpret_cast<const uint8_t*>(planar.channel(channel)));
    const int room = std::max(swr_get_out_samples(resampler_.get(), planar.sampleCount), 0);
    std::vector<float> resampled(size_t(room) * sides);
    uint8_t* outputs[sides] = {reinterpret_cast<uint8_t*>(resampled.data()),
                               reinterpret_cast<uint8_t*>(resampled.data() + room)};
    const int frames = swr_convert(resampler_.get(), outputs, room, inputs.data(), planar.sampleCount);
    if (frames <= 0) return nullptr;

    QByteArray bytes(qsizetype(frames) * format_.bytesPerFrame, 0);
    for (int side = 0; side < sides; ++side)
        writePcm(format_, resampled.data() + side * room,
                 reinterpret_cast<uint8_t*>(bytes.data()) + side * pcmSampleBytes(format_), format_.bytesPerFrame,
                 frames);
    const MediaTime time(std::exchange(position_, position_ + frames), int32_t(format_.sampleRate));
    return SampleBuffer::audio(format_, frames, std::move(bytes), time);
}

} // namespace vela
