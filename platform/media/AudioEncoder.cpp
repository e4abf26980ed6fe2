#include "platform/media/AudioEncoder.h"

#include "platform/frames/PcmSamples.h"
#include "platform/media/Resampling.h"
#include "platform/object/Try.h"

#include <algorithm>
#include <cmath>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/opt.h>
#include <libswresample/swresample.h>
}

namespace vela {

namespace {

const MediaTime longestRounding(1, 500); // times may come in milliseconds, or in 600ths of a second

// What every encoder of sound needs: floats of the target's rate and channels, without gaps.
class SoundEncoder : public AudioEncoder {
public:
    const std::shared_ptr<const FormatDescription>& format() const override { return format_; }
    Result<std::vector<SampleBufferRef>> encode(const SampleBufferRef& sound) override;
    Result<std::vector<SampleBufferRef>> finish() override;

protected:
    SoundEncoder(const AudioStreamDescription& format, const QByteArray& configuration);
    // Makes samples of what is waiting, all of it at the end.
    virtual Result<std::vector<SampleBufferRef>> compress(bool isEnd) = 0;

    int rate() const { return int(format_->audio.sampleRate); }
    int waiting() const { return int(waiting_[0].size()); }
    void drop(int frames);

    std::shared_ptr<const FormatDescription> format_;
    std::vector<std::vector<float>> waiting_; // one list for each channel
    int64_t next_ = 0;                        // number of the first waiting frame

private:
    Result<void> prepare(const SampleBuffer& sound);
    void feed(const float* const* channels, int frames);

    LibavPtr<SwrContext> resampler_;
    AudioStreamDescription input_;
    MediaTime inputEnd_; // where the next buffer should begin
    bool isFinished_ = false;
};

SoundEncoder::SoundEncoder(const AudioStreamDescription& format, const QByteArray& configuration)
    : waiting_(format.channelsPerFrame) {
    auto description = std::make_shared<FormatDescription>();
    description->mediaType = MediaType::Audio;
    description->subtype = format.formatId;
    description->audio = format;
    description->codecConfiguration = configuration;
    format_ = description;
}

Result<std::vector<SampleBufferRef>> SoundEncoder::encode(const SampleBufferRef& sound) {
    const auto planar = sound->toPlanarFloat();
    if (isFinished_ || !planar) return mediaError(QStringLiteral("No sound to encode"));
    TRY(prepare(*planar));
    const int channels = int(input_.channelsPerFrame);

    std::vector<SampleBufferRef> samples;
    auto take = [&](const std::vector<const float*>& planes, int frames) -> Result<void> {
        feed(planes.data(), frames);
        auto compressed = compress(false);
        if (compressed) samples.insert(samples.end(), compressed->begin(), compressed->end());
        return compressed.error();
    };

    const MediaTime gap = planar->presentationTime() - inputEnd_;
    if (gap.isNumeric() && gap > longestRounding) {
        const std::vector<float> silence(4096);
        const std::vector<const float*> planes(size_t(channels), silence.data());
        // Piece by piece, as a gap may be hours long.
        int64_t missing = std::llround(gap.seconds() * input_.sampleRate);
        for (; missing > 0; missing -= 4096) {
            TRY(take(planes, int(std::min<int64_t>(missing, 4096))));
        }
        inputEnd_ = planar->presentationTime();
    }
    std::vector<const float*> planes;
    for (int i = 0; i < channels; ++i) planes.push_back(planar->channel(i));
    inputEnd_ = inputEnd_ + MediaTime(planar->sampleCount, int32_t(input_.sampleRate));
    TRY(take(planes, planar->sampleCount));
    return samples;
}

Result<std::vector<SampleBufferRef>> SoundEncoder::finish() {
    if (std::exchange(isFinished_, true)) return std::vector<SampleBufferRef>();
    if (resampler_) feed(nullptr, 0);
    return compress(true);
}

Result<void> SoundEncoder::prepare(const SampleBuffer& sound) {
    const AudioStreamDescription& input = sound.format->audio;
    if (resampler_ && input == input_) return {};
    if (resampler_)
        feed(nullptr, 0);
    else {
        inputEnd_ = sound.presentationTime();
        next_ = inputEnd_.scaledTo(rate()).value;
    }
    AVChannelLayout layout = {};
    av_channel_layout_default(&layout, int(input.channelsPerFrame));
    TRY(resampler_,
        makeResampler(int(input.sampleRate), AV_SAMPLE_FMT_FLTP, layout, rate(), int(format_->audio.channelsPerFrame)));
    input_ = input;
    return {};
}

void SoundEncoder::feed(const float* const* channels, int frames) {
    const int room = std::max(0, swr_get_out_samples(resampler_.get(), frames));
    const size_t before = waiting_[0].size();
    std::vector<uint8_t*> to;
    for (auto& channel : waiting_) {
        channel.resize(before + size_t(room));
        to.push_back(reinterpret_cast<uint8_t*>(channel.data() + before));
    }
    auto** from = const_cast<const uint8_t**>(reinterpret_cast<const uint8_t* const*>(channels));
    const int made = room > 0 ? std::max(0, swr_convert(resampler_.get(), to.data(), room, from, frames)) : 0;
    for (auto& channel : waiting_) channel.resize(before + size_t(made));
}

void SoundEncoder::drop(int frames) {
    next_ += frames;
    for (auto& channel : waiting_) channel.erase(channel.begin(), channel.begin() + frames);
}

// Linear PCM, always interleaved: containers have no other. Samples of 32 bits and more are always big-endian: not
// every reader of movies heeds the note that they are otherwise, and plays noise.
class PcmEncoder : public SoundEncoder {
public:
    explicit PcmEncoder(const AudioStreamDescription& format) : SoundEncoder(interleaved(format), {}) {}

    static AudioStreamDescription interleaved(const AudioStreamDescription& format) {
        auto result = AudioStreamDescription::interleaved(format.sampleRate, int(format.channelsPerFrame),
                                                          int(format.bitsPerChannel), format.isFloat());
        result.flags |= format.flags & AudioStreamDescription::BigEndian;
        if (format.bitsPerChannel >= 32) result.flags |= AudioStreamDescription::BigEndian;
        return result;
    }

protected:
    Result<std::vector<SampleBufferRef>> compress(bool) override {
        const int frames = waiting();
        if (frames == 0) return std::vector<SampleBufferRef>();
        const AudioStreamDescription& audio = format_->audio;
        const size_t width = waiting_.size(), bytes = audio.bytesPerFrame / width;
        QByteArray packed(qsizetype(audio.bytesPerFrame) * frames, Qt::Uninitialized);
        for (size_t i = 0; i < width; ++i) {
            writePcm(audio, waiting_[i].data(), reinterpret_cast<uint8_t*>(packed.data()) + i * bytes,
                     audio.bytesPerFrame, size_t(frames));
        }
        const MediaTime time(next_, rate());
        drop(frames);
        return std::vector<SampleBufferRef>{SampleBuffer::coded(format_, packed, {{frames, rate()}, time, time}, true)};
    }
};

class AacEncoder : public SoundEncoder {
public:
    AacEncoder(LibavPtr<AVCodecContext> context, const AudioStreamDescription& format)
        : SoundEncoder(format, QByteArray(reinterpret_cast<const char*>(context->extradata), context->extradata_size)),
          context_(std::move(context)),
          packet_(av_packet_alloc()) {}

protected:
    Result<std::vector<SampleBufferRef>> compress(bool isEnd) override;

private:
    LibavPtr<AVFrame> nextFrame(int frames);

    LibavPtr<AVCodecContext> context_;
    LibavPtr<AVPacket> packet_;
};

Result<std::vector<SampleBufferRef>> AacEncoder::compress(bool isEnd) {
    std::vector<SampleBufferRef> samples;
    auto take = [&]() -> int {
        for (;;) {
            const int status = avcodec_receive_packet(context_.get(), packet_.get());
            if (status < 0) return status == AVERROR(EAGAIN) || status == AVERROR_EOF ? 0 : status;
            const MediaTime time = mediaTime(packet_->pts, context_->time_base);
            samples.push_back(
                SampleBuffer::coded(format_, QByteArray(reinterpret_cast<const char*>(packet_->data), packet_->size),
                                    {mediaTime(packet_->duration, context_->time_base), time, time}, true));
            av_packet_unref(packet_.get());
        }
    };
    int status = 0;
    const int size = context_->frame_size;
    while (status >= 0 && (waiting() >= size || (isEnd && waiting() > 0))) {
        auto frame = nextFrame(std::min(size, waiting()));
        status = frame ? avcodec_send_frame(context_.get(), frame.get()) : AVERROR(ENOMEM);
        if (status >= 0) status = take();
    }
    if (status >= 0 && isEnd) {
        avcodec_send_frame(context_.get(), nullptr);
        status = take();
    }
    if (status < 0) return mediaError(QStringLiteral("Cannot encode the sound"), status);
    return samples;
}

LibavPtr<AVFrame> AacEncoder::nextFrame(int frames) {
    LibavPtr<AVFrame> frame(av_frame_alloc());
    if (!frame) return nullptr;
    frame->nb_samples = frames;
    frame->format = context_->sample_fmt;
    frame->sample_rate = rate();
    av_channel_layout_copy(&frame->ch_layout, &context_->ch_layout);
    frame->pts = next_;
    if (av_frame_get_buffer(frame.get(), 0) < 0) return nullptr;
    for (size_t i = 0; i < waiting_.size(); ++i) {
        // What is no number would silence the encoder for good, and a wildly loud one, as an effect that gets out of
        // hand makes it, would end the recording.
        std::transform(waiting_[i].begin(), waiting_[i].begin() + frames,
                       reinterpret_cast<float*>(frame->extended_data[i]),
                       [](float sample) { return std::abs(sample) < 1e6f ? sample : 0.f; });
    }
    drop(frames);
    return frame;
}

} // namespace

Result<std::unique_ptr<AudioEncoder>> AudioEncoder::create(const AudioStreamDescription& format, int64_t bitRate) {
    if (format.sampleRate < 1 || format.channelsPerFrame < 1)
        return mediaError(QStringLiteral("Sound needs a rate and a channel"));
    if (format.isPcm()) {
        if (pcmSampleBytes(PcmEncoder::interleaved(format)) == 0)
            return mediaError(QStringLiteral("Cannot write linear PCM of this kind"));
        return std::unique_ptr<AudioEncoder>(std::make_unique<PcmEncoder>(format));
    }
    const AVCodec* codec = format.formatId == fourCharCode("aac ") ? avcodec_find_encoder(AV_CODEC_ID_AAC) : nullptr;
    LibavPtr<AVCodecContext> context(codec ? avcodec_alloc_context3(codec) : nullptr);
    if (!context) return mediaError(QStringLiteral("No encoder is installed for this sound"));
    context->sample_rate = int(format.sampleRate);
    context->sample_fmt = AV_SAMPLE_FMT_FLTP;
    context->time_base = {1, context->sample_rate};
    av_channel_layout_default(&context->ch_layout, int(format.channelsPerFrame));
    context->bit_rate = bitRate > 0 ? bitRate : 64000 * int64_t(format.channelsPerFrame);
    context->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
    // The default way of coding lets a steady tone waver at 64 kbit/s, and dip for 20 ms where it jumps.
    av_opt_set(context->priv_data, "aac_coder", "fast", 0);
    if (int status = avcodec_open2(context.get(), codec, nullptr); status < 0)
        return mediaError(QStringLiteral("Cannot encode sound at %1 Hz").arg(format.sampleRate), status);
    AudioStreamDescription coded{format.sampleRate, format.formatId};
    coded.framesPerPacket = uint32_t(context->frame_size);
    coded.channelsPerFrame = format.channelsPerFrame;
    return std::unique_ptr<AudioEncoder>(std::make_unique<AacEncoder>(std::move(context), coded));
}

} // namespace vela
