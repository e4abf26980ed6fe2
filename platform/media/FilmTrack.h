#pragma once

#include "platform/media/Asset.h"
#include "platform/media/Libav.h"

#include <optional>

namespace vela {

class Deinterlacer;

// Decodes the pictures of one track in the order of presentation, from any time on. A picture that holds two fields
// comes as two. Use it from one thread at a time.
class FilmTrack {
public:
    // A decoded picture and when it is shown; the frame is null behind the last.
    struct Picture {
        std::shared_ptr<const AVFrame> frame;
        SampleTiming timing;
        explicit operator bool() const { return frame != nullptr; }
    };

    static Result<std::unique_ptr<FilmTrack>> open(const QString& path, const AssetTrack& track,
                                                   const std::atomic<bool>* isCancelled);
    ~FilmTrack();

    // The number of a picture becomes a time that is rounded, up or down: so near to its beginning is the beginning.
    static constexpr MediaTime nearness{1, 100'000};

    // The picture that is shown at the time: the last that begins by then, or the very first one. Times that lie just
    // ahead are reached without going back to a key frame.
    Result<Picture> pictureAt(const MediaTime& time);
    // The one after that given out last.
    Result<Picture> next();
    // Goes back to the beginning: the next picture is the first one.
    Result<void> rewind() { return seek(MediaTime::zero()); }

private:
    FilmTrack();
    Result<Picture> search(const MediaTime& time);
    Result<Picture> decode();
    Result<Picture> decodeWhole();
    Result<void> sendPacket();
    Result<void> seek(const MediaTime& time);
    bool isAheadInSameGroup(const MediaTime& time) const;
    MediaTime startTime() const;
    SampleTiming timingOf(const AVFrame& frame) const;

    LibavPtr<AVFormatContext> file_;
    LibavPtr<AVCodecContext> decoder_;
    LibavPtr<AVPacket> packet_;
    AVStream* stream_ = nullptr;
    int64_t offset_ = 0;
    StampLeaps::Reader leaps_;
    std::unique_ptr<Deinterlacer> fields_;                 // since the first picture that needs it
    Picture current_, following_;                          // given out last; decoded already
    MediaTime neededFrom_ = MediaTime::negativeInfinity(); // earlier ones only as far as others need them
    bool waitsForKeyFrame_ = false;
    MediaTime lastTime_; // invalid after a search, too
    MediaTime nextTime_; // for a picture that has none of its own; invalid while unknown, after a search
    bool hasDecoded_ = false;
    std::optional<Error> damage_; // counts only for a film of which no picture comes out
};

} // namespace vela
