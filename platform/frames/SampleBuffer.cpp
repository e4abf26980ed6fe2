#include "frames/SampleBuffer.h"

#include <bit>
#include <cmath>
#include <cstring>

namespace vela {

namespace {

// Bytes that one sample of one channel takes, padding included; 0 for formats that no sound of ours has.
int sampleBytes(const AudioStreamDescription& format) {
    if (!format.isPcm() || format.channelsPerFrame == 0 || format.bitsPerChannel == 0) return 0;
    uint32_t together = format.isPlanar() ? 1 : format.channelsPerFrame;
    uint32_t bytes = format.bytesPerFrame / together;
    bool fits = bytes * together == format.bytesPerFrame && bytes * 8 >= format.bitsPerChannel && bytes <= 8;
    if (format.isFloat())
        fits = fits && (bytes == 4 || bytes == 8) && format.bitsPerChannel == bytes * 8;
    else
        fits = fits && bytes <= 4;
    return fits ? int(bytes) : 0;
}

qsizetype audioLength(const AudioStreamDescription& format, int frames) {
    return qsizetype(frames) * format.bytesPerFrame * (format.isPlanar() ? format.channelsPerFrame : 1);
}

// Reads one sample into the high end of 64 bits, or as a float of its own size.
struct SampleReader {
    int bytes;
    bool bigEndian, isFloat, isSigned;
    int shift; // brings the highest bit of the sample to the highest of 64

    explicit SampleReader(const AudioStreamDescription& format)
        : bytes(sampleBytes(format)),
          bigEndian(format.flags & AudioStreamDescription::BigEndian),
          isFloat(format.isFloat()),
          isSigned(format.flags & AudioStreamDescription::SignedInteger),
          shift(64 - (format.flags & AudioStreamDescription::AlignedHigh ? bytes * 8 : int(format.bitsPerChannel))) {}

    float operator()(const uint8_t* at) const {
        uint64_t bits = 0;
        for (int i = 0; i < bytes; ++i) bits |= uint64_t(at[bigEndian ? bytes - 1 - i : i]) << (8 * i);
        if (isFloat) return bytes == 4 ? std::bit_cast<float>(uint32_t(bits)) : float(std::bit_cast<double>(bits));
        bits <<= shift;
        if (!isSigned) bits ^= uint64_t(1) << 63;
        return float(double(int64_t(bits)) * 0x1p-63);
    }
};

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
    if (frames < 0 || !sampleBytes(format) || bytes.size() != audioLength(format, frames)) return nullptr;
    auto description = std::make_shared<FormatDescription>();
    description->mediaType = MediaType::Audio;
    description->subtype = format.formatId;
    description->audio = format;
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
    int bytes = sampleBytes(from);
    if (!bytes || data.size() < audioLength(from, sampleCount)) return nullptr;
    if (channel(0)) return std::make_shared<SampleBuffer>(*this);
    int channels = int(from.channelsPerFrame);
    QByteArray planes(qsizetype(sampleCount) * channels * qsizetype(sizeof(float)), Qt::Uninitialized);
    auto* to = reinterpret_cast<float*>(planes.data());
    qsizetype step = from.isPlanar() ? bytes : from.bytesPerFrame;
    SampleReader read(from);
    for (int c = 0; c < channels; ++c) {
        auto* at = reinterpret_cast<const uint8_t*>(data.constData()) +
                   (from.isPlanar() ? qsizetype(c) * sampleCount * bytes : qsizetype(c) * bytes);
        for (int i = 0; i < sampleCount; ++i, at += step) *to++ = read(at);
    }
    auto result = audio(AudioStreamDescription::planarFloat(from.sampleRate, channels), sampleCount, std::move(planes),
                        timing.presentationTime);
    if (result) result->attachments = attachments;
    return result;
}

} // namespace vela
