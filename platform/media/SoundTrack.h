#pragma once

#include "platform/media/Asset.h"
#include "platform/media/Libav.h"
#include "platform/media/PeakLimiter.h"

#include <deque>
#include <optional>

namespace vela {

// Decodes the sound of one track to planar floats of one rate, without gaps from an exact sample on: where the track
// has nothing there is silence. Use it from one thread at a time.
class SoundTrack {
public:
    using Channels = std::vector<std::vector<float>>;

    static Result<std::unique_ptr<SoundTrack>> open(const QString& path, const AssetTrack& track, int sampleRate,
                                                    int channels, const std::atomic<bool>* isCancelled);

    // Once, before reading. `sample` counts from the beginning of the file, at the rate asked for.
    Result<void> startAt(int64_t sample);
    // The next `frames`, fewer before the end, none at the end.
    Result<Channels> read(int frames);

private:
    SoundTrack() = default;
    Result<void> openFile(int stream);
    bool seekBefore(const MediaTime& target);
    Result<void> produce();
    void decodeAhead();
    int samplesOf(const AVFrame& frame) const;
    Result<void> adopt(const AVFrame& frame);
    std::vector<int64_t> placesOfNext() const;
    int64_t gapBefore(const std::vector<int64_t>& places);
    void feed(const uint8_t* const* data, int frames);
    void feedSilence();

    QString path_;
    const std::atomic<bool>* isCancelled_ = nullptr;
    LibavPtr<AVFormatContext> file_;
    LibavPtr<AVCodecContext> decoder_;
    LibavPtr<AVPacket> packet_;
    std::deque<LibavPtr<AVFrame>> decoded_; // the next frame, and some behind it
    LibavPtr<SwrContext> resampler_;
    PeakLimiter limiter_; // of what is mixed down
    AVStream* stream_ = nullptr;
    int64_t offset_ = 0;
    StampLeaps::Reader leaps_;
    int sampleRate_ = 0;

    Channels ready_;
    int64_t readyEnd_ = 0; // number of the sample behind the last ready one
    int64_t start_ = 0;
    int inputRate_ = 0, inputFormat_ = -1, inputChannels_ = 0;
    int64_t inputNext_ = 0; // number of the next sample that the resampler takes, at the track's rate
    int64_t silence_ = 0;   // to be taken before the decoded frame
    int64_t deviation_ = 0; // of the last frame's time from where it was put
    bool isAdopted_ = false, isDecoded_ = false, atEnd_ = false; // the next frame; the whole track; all is ready
    bool mustHaveSound_ = true;    // until some comes out, unless the reading began in the middle
    std::optional<Error> damage_;  // of a packet; counts only when there must be sound
    std::optional<Error> failure_; // told when all before it has been read
};

} // namespace vela
