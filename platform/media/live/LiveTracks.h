#pragma once

#include "platform/media/Deinterlacer.h"
#include "platform/media/PeakLimiter.h"
#include "platform/media/PictureConverter.h"
#include "platform/media/live/Backlog.h"
#include "platform/media/live/LiveStream.h"
#include "platform/media/live/PacedQueue.h"
#include "platform/threads/Queue.h"

namespace vela {

class RawPictures;

// The decoders of a live stream, and the way from them to its handlers. For the thread that reads it. Pictures are
// decoded on a thread of their own, so that slow ones never hold up the sound.
class LiveTracks {
public:
    // `raw` has the pictures in place of packets that hold none; may be null.
    LiveTracks(const LiveStream& stream, RawPictures* raw);
    ~LiveTracks();

    // Whether a picture or sound has come since the last packet.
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
    void decodePicture(const AVPacket& packet);
    void decode(Track& track, const AVPacket* packet);
    double timeOf(Track& track, const AVFrame& frame);
    void describe(Track& track, const QString& description);
    void addRawPicture(const PixelBufferRef& picture, const AVPacket& packet);
    void addPicture(LibavPtr<AVFrame> frame, const PixelBufferRef& converted = nullptr);
    void addFields();
    void handOn(const FilmTrack::Picture& picture, const PixelBufferRef& converted = nullptr);
    void addSound(const AVFrame& frame);
    // False for a sample that is passed over.
    bool arrive(PlayoutClock::Track track, double time, double need);
    bool isOld(double time);

    const LiveStream& stream_;
    RawPictures* const raw_;
    Track video_, audio_;
    std::mutex mutex_; // for the next two, the backlog and remarks
    double latestShift_ = 0;
    std::optional<double> latestTime_;
    std::atomic<bool> hasSample_ = false;
    std::atomic<int> undecoded_ = 0; // packets of pictures
    bool awaitsKey_ = false;         // since there were too many
    LibavPtr<SwrContext> resampler_;
    PeakLimiter limiter_;                           // of sound that is mixed down
    PictureConverter converter_{PixelFormat::BGRA}; // of the thread that hands pictures on
    std::unique_ptr<Deinterlacer> fields_;          // since the first picture that needs it
    double frameDuration_ = 1 / 30.0;
    std::optional<double> begin_;    // earlier samples are passed over
    std::optional<Backlog> backlog_; // until the sender has handed it over
    bool isEndless_ = false;         // it was no backlog
    PlayoutClock clock_;
    PacedQueue pictures_, sounds_; // their threads use what stands above, the decoder's thread all
    const Queue decoding_{QStringLiteral("LiveDecoder"), Queue::Serial, Queue::Quality::UserInteractive};
};

} // namespace vela
