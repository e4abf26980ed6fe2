#pragma once

#include "media/PictureConverter.h"
#include "media/live/LiveStream.h"
#include "media/live/PacedQueue.h"

namespace vela {

// The decoders of a live stream, and the way from them to its handlers. For the thread that reads it.
class LiveTracks {
public:
    explicit LiveTracks(const LiveStream& stream);
    ~LiveTracks();

    // Whether a picture or sound came of it.
    bool take(const AVStream& stream, const AVPacket& packet);
    // Decodes what is left, and waits until all has been handed on.
    void finish();

private:
    struct Track {
        const AVStream* stream = nullptr;
        LibavPtr<AVCodecContext> decoder;
        bool hasFailed = false;
        double shift = 0; // mends leaps of its times
        std::optional<double> last;
        double duration = 0;
        QString description;
    };
    bool open(Track& track, const AVPacket& packet);
    bool decode(Track& track, const AVPacket* packet);
    double timeOf(Track& track, const AVFrame& frame);
    void describe(Track& track, const QString& description);
    void addPicture(LibavPtr<AVFrame> frame);
    void addSound(const AVFrame& frame);
    void arrive(double time);

    const LiveStream& stream_;
    Track video_, audio_;
    double latestShift_ = 0;
    std::optional<double> latestTime_;
    LibavPtr<SwrContext> resampler_;
    PictureConverter converter_{PixelFormat::BGRA}; // of the pictures' thread
    std::optional<double> soundDelay_;              // of the sound's thread
    std::atomic<double> frameDuration_ = 1 / 30.0;
    PlayoutClock clock_;
    PacedQueue pictures_, sounds_; // last: their threads use the rest
};

} // namespace vela
