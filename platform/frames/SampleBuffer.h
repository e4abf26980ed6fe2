#pragma once

#include "platform/frames/AudioFormat.h"
#include "platform/frames/MediaTime.h"
#include "platform/frames/PixelBuffer.h"

namespace vela {

enum class MediaType : uint32_t {
    Video = fourCharCode("vide"),
    Audio = fourCharCode("soun"),
    Muxed = fourCharCode("muxx"),
    Text = fourCharCode("text"),
};

// What the samples of a stream are. A value; equal by content.
struct FormatDescription {
    MediaType mediaType = MediaType::Video;
    uint32_t subtype = 0;          // codec or pixel format
    QSize dimensions;              // video
    AudioStreamDescription audio;  // sound
    uint32_t channelLayout = 0;    // layout tag, 0 unknown
    QByteArray codecConfiguration; // what a decoder needs before the first sample, in the container's form
    QVariantMap extensions;        // "FormatName", "FieldCount", …
    bool operator==(const FormatDescription&) const = default;
};

struct SampleTiming {
    MediaTime duration, presentationTime, decodeTime;
};

// One picture, a run of sound or a coded packet, with its times. Immutable once handed on; anyone may keep it.
class SampleBuffer {
public:
    static std::shared_ptr<SampleBuffer> video(PixelBufferRef image, const SampleTiming& timing,
                                               QVariantMap attachments = {});
    // The bytes as the format says; planar sound lies plane after plane. Null when the length does not fit the format.
    static std::shared_ptr<SampleBuffer> audio(const AudioStreamDescription& format, int frames, QByteArray bytes,
                                               MediaTime presentationTime);
    // A coded sample.
    static std::shared_ptr<SampleBuffer> coded(std::shared_ptr<const FormatDescription> format, QByteArray bytes,
                                               const SampleTiming& timing, bool isKeyFrame);

    MediaType mediaType() const { return format->mediaType; }
    MediaTime presentationTime() const { return timing.presentationTime; }
    MediaTime duration() const { return timing.duration; }
    // Planar float channels of a sound buffer: pointer to the samples of channel `index`; null for another layout.
    const float* channel(int index) const;
    // The samples as planar floats, whatever the layout; null when they are not linear PCM.
    std::shared_ptr<const SampleBuffer> toPlanarFloat() const;

    std::shared_ptr<const FormatDescription> format;
    SampleTiming timing;
    PixelBufferRef image;
    QByteArray data;
    int sampleCount = 1;
    bool isKeyFrame = true;
    QVariantMap attachments;
};

using SampleBufferRef = std::shared_ptr<const SampleBuffer>;

} // namespace vela
