#include "platform/frames/SampleBuffer.h"

#include "platform/frames/PcmSamples.h"

#include <cmath>

namespace vela {

namespace {

constexpr uint32_t monoLayout = 0x640001, stereoLayout = 0x650002; // as they are stored and sent

qsizetype audioLength(const AudioStreamDescription& format, int frames) {
    return qsizetype(frames) * format.bytesPerFrame * (format.isPlanar() ? format.channelsPerFrame : 1);
}

} // namespace

std::shared_ptr<SampleBuffer> SampleBuffer::video(PixelBufferRef image, const SampleTiming& timing,
                                                  QVariantMap attachments) {
    if (!image) return nullptr;
    auto format = std::make_shared<FormatDescription>();
    format->subtype = uint32_t(image->format());
    format->dimensions = image->size();
    auto sample = std::make_shared<SampleBuffer>();
    sample->format = std::move(format);
    sample->timing = timing;
    sample->image = std::move(image);
    sample->attachments = std::move(attachments);
    return sample;
}

std::shared_ptr<SampleBuffer> SampleBuffer::audio(const AudioStreamDescription& format, int frames, QByteArray bytes,
                                                  MediaTime presentationTime) {
    if (frames < 0 || !pcmSampleBytes(format) || bytes.size() != audioLength(format, frames)) return nullptr;
    auto description = std::make_shared<FormatDescription>();
    description->mediaType = MediaType::Audio;
    description->subtype = format.formatId;
    description->audio = format;
    if (format.channelsPerFrame <= 2)
        description->channelLayout = format.channelsPerFrame == 1 ? monoLayout : stereoLayout;
    auto sample = std::make_shared<SampleBuffer>();
    sample->format = std::move(description);
    sample->timing = {MediaTime(frames, int32_t(std::lround(format.sampleRate))), presentationTime, presentationTime};
    sample->data = std::move(bytes);
    sample->sampleCount = frames;
    return sample;
}

std::shared_ptr<SampleBuffer> SampleBuffer::coded(std::shared_ptr<const FormatDescription> format, QByteArray bytes,
                                                  const SampleTiming& timing, bool isKeyFrame) {
    if (!format) return nullptr;
    auto sample = std::make_shared<SampleBuffer>();
    sample->format = std::move(format);
    sample->timing = timing;
    sample->data = std::move(bytes);
    sample->isKeyFrame = isKeyFrame;
    return sample;
}

const float* SampleBuffer::channel(int index) const {
    const auto& audio = format->audio;
    bool native = audio.isPcm() && audio.isPlanar() && audio.isFloat() && audio.bitsPerChannel == 32 &&
                  !(audio.flags & AudioStreamDescription::BigEndian);
    if (!native || index < 0 || index >= int(audio.channelsPerFrame)) return nullptr;
    return reinterpret_cast<const float*>(data.constData()) + qsizetype(index) * sampleCount;
}

std::shared_ptr<const SampleBuffer> SampleBuffer::toPlanarFloat() const {
    const auto& from = format->audio;
    int bytes = pcmSampleBytes(from);
    if (!bytes || data.size() < audioLength(from, sampleCount)) return nullptr;
    if (channel(0)) return std::make_shared<SampleBuffer>(*this);
    int channels = int(from.channelsPerFrame);
    QByteArray planes(qsizetype(sampleCount) * channels * qsizetype(sizeof(float)), Qt::Uninitialized);
    auto* to = reinterpret_cast<float*>(planes.data());
    qsizetype step = from.isPlanar() ? bytes : from.bytesPerFrame;
    for (int c = 0; c < channels; ++c) {
        auto* at = reinterpret_cast<const uint8_t*>(data.constData()) +
                   (from.isPlanar() ? qsizetype(c) * sampleCount * bytes : qsizetype(c) * bytes);
        readPcm(from, at, size_t(step), to + qsizetype(c) * sampleCount, size_t(sampleCount));
    }
    auto result = audio(AudioStreamDescription::planarFloat(from.sampleRate, channels), sampleCount, std::move(planes),
                        timing.presentationTime);
    if (result) result->attachments = attachments;
    return result;
}

} // namespace vela
