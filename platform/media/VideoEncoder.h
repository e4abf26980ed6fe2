#pragma once

#include "platform/frames/SampleBuffer.h"
#include "platform/object/Result.h"

#include <functional>

namespace vela {

// How pictures are to be compressed. What a codec does not know it ignores.
struct VideoEncoderSettings {
    int64_t averageBitRate = 0;             // bit/s; 0: by quality
    int64_t constantBitRate = 0;            // bit/s; goes before the average
    double maxKeyFrameIntervalDuration = 2; // seconds
    double expectedFrameRate = 30;
    bool allowTemporalCompression = true; // false: key frames only
    bool allowFrameReordering = false;
    bool realTime = true;  // fast rather than small
    bool lowDelay = false; // each picture comes out before the next goes in, and the rate is kept from second to second
    QString profileLevel;  // "H264_High_AutoLevel", "H264_Main_4_1", …; empty: the encoder's choice
};

// Compresses pictures of any size and format to one size: others are fitted in, on black. Use it from one thread at a
// time, `setAverageBitRate` from any.
class VideoEncoder {
public:
    // `codec` is one of installedVideoEncoders(). All but ProRes have one colour for two by two pixels: of an odd size
    // they leave out the last column or row, and `format` tells what remains.
    static Result<std::unique_ptr<VideoEncoder>> create(uint32_t codec, QSize size,
                                                        const VideoEncoderSettings& settings);
    virtual ~VideoEncoder() = default;

    // What the samples are, with the configuration that decoders and containers need.
    virtual const std::shared_ptr<const FormatDescription>& format() const = 0;
    // Takes one picture and answers the samples that are ready, in decoding order; often of earlier pictures. Times
    // must grow.
    virtual Result<std::vector<SampleBufferRef>> encode(const SampleBufferRef& picture, bool forceKeyFrame = false) = 0;
    // The samples still inside. Nothing can be encoded after that.
    virtual Result<std::vector<SampleBufferRef>> finish() = 0;
    // While running, from the next picture on; false when the codec can't.
    virtual bool setAverageBitRate(int64_t bitsPerSecond) = 0;
    virtual bool isHardwareAccelerated() const { return false; }
};

} // namespace vela
