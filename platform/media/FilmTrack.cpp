#include "platform/media/FilmTrack.h"

#include "platform/media/Deinterlacer.h"
#include "platform/object/Try.h"

#include <cmath>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

namespace vela {

FilmTrack::FilmTrack() = default;

FilmTrack::~FilmTrack() = default;

Result<std::unique_ptr<FilmTrack>> FilmTrack::open(const QString& path, const AssetTrack& track,
                                                   const std::atomic<bool>* isCancelled) {
    TRY(auto file, openMediaFile(path, track.index, isCancelled));
    AVStream* stream = file->streams[track.index];
    TRY(auto decoder, openDecoder(stream, DecoderThreads::Many));
    std::unique_ptr<FilmTrack> film(new FilmTrack);
    film->stream_ = stream;
    film->offset_ = streamTime(track.zeroStamp, stream->time_base);
    film->leaps_ = StampLeaps::Reader(track.leaps);
    film->nextTime_ = film->startTime();
    film->file_ = std::move(file);
    film->decoder_ = std::move(decoder);
    film->packet_.reset(av_packet_alloc());
    return film;
}

Result<FilmTrack::Picture> FilmTrack::pictureAt(const MediaTime& chosen) {
    const MediaTime time = chosen > MediaTime::zero() ? chosen + nearness : chosen;
    neededFrom_ = time - MediaTime(1, 1);
    auto picture = search(time);
    const bool mayBeLeftOut = picture && *picture && picture->timing.presentationTime < neededFrom_;
    neededFrom_ = MediaTime::negativeInfinity();
    if (!mayBeLeftOut) return picture;
    current_ = {}; // it is shown for longer
    return search(time);
}

Result<FilmTrack::Picture> FilmTrack::search(const MediaTime& time) {
    if (!current_ || time < current_.timing.presentationTime || !isAheadInSameGroup(time)) {
        // The first picture behind the place may come later than the time: then its key frame lies further back.
        for (double back = 0;; back = back * 4 + 1) {
            const MediaTime target = time - MediaTime::fromSeconds(back, 1000);
            TRY(seek(target));
            auto first = decode();
            if (!first) return first;
            current_ = *first;
            if ((current_ && current_.timing.presentationTime <= time) || target <= MediaTime::zero()) break;
        }
    }
    while (current_ && current_.timing.presentationTime < time) {
        if (!following_) {
            auto decoded = decode();
            if (!decoded) return decoded;
            following_ = std::move(*decoded);
        }
        if (!following_ || following_.timing.presentationTime > time) break;
        current_ = std::exchange(following_, {});
    }
    return current_;
}

Result<FilmTrack::Picture> FilmTrack::next() {
    if (following_) return current_ = std::exchange(following_, {});
    auto decoded = decode();
    if (decoded) current_ = *decoded;
    return decoded;
}

Result<FilmTrack::Picture> FilmTrack::decode() {
    for (;;) {
        if (fields_)
            if (auto picture = fields_->take()) return picture;
        auto decoded = decodeWhole();
        if (!decoded) return decoded;
        if (!fields_ && *decoded && decoded->frame->interlaced_frame) fields_ = std::make_unique<Deinterlacer>();
        if (!fields_) return decoded;
        if (!fields_->add(*decoded)) return decoded;
    }
}

Result<FilmTrack::Picture> FilmTrack::decodeWhole() {
    LibavPtr<AVFrame> frame(av_frame_alloc());
    if (!frame) return mediaError(QStringLiteral("Cannot decode"), AVERROR(ENOMEM));
    for (;;) {
        const int status = avcodec_receive_frame(decoder_.get(), frame.get());
        if (status == 0) {
            hasDecoded_ = true;
            SampleTiming timing = timingOf(*frame);
            if (!timing.presentationTime.isValid()) continue;
            // Decoders give pictures in their order; some files have stamps in another.
            if (lastTime_.isValid() && timing.presentationTime <= lastTime_) timing.presentationTime = nextTime_;
            lastTime_ = timing.presentationTime;
            nextTime_ = timing.presentationTime + timing.duration;
            return Picture{std::shared_ptr<const AVFrame>(frame.release(), LibavDeleter()), timing};
        }
        if (status == AVERROR_EOF) {
            if (damage_ && !hasDecoded_) return *damage_;
            return Picture();
        }
        if (status != AVERROR(EAGAIN)) {
            damage_ = mediaError(QStringLiteral("Cannot decode a picture"), status);
            continue;
        }
        TRY(sendPacket());
    }
}

// Gives the decoder the next packet, or the end.
Result<void> FilmTrack::sendPacket() {
    for (;;) {
        int status = readPacket(*file_, *packet_);
        if (status < 0 && status != AVERROR_EOF) return mediaError(QStringLiteral("Cannot read the film"), status);
        const bool isEnd = status == AVERROR_EOF;
        if (packet_->flags & AV_PKT_FLAG_KEY) waitsForKeyFrame_ = false;
        if (!isEnd && (packet_->stream_index != stream_->index || waitsForKeyFrame_)) {
            av_packet_unref(packet_.get());
            continue;
        }
        if (!isEnd) leaps_.mend(*stream_, *packet_);
        const bool isNeeded = isEnd || packet_->pts == AV_NOPTS_VALUE ||
                              mediaTime(packet_->pts - offset_, stream_->time_base) >= neededFrom_;
        decoder_->skip_frame = isNeeded ? AVDISCARD_DEFAULT : AVDISCARD_NONREF;
        status = avcodec_send_packet(decoder_.get(), isEnd ? nullptr : packet_.get());
        av_packet_unref(packet_.get());
        // A damaged packet spoils its own picture only.
        if (status < 0 && status != AVERROR_EOF)
            damage_ = mediaError(QStringLiteral("Cannot decode a picture"), status);
        return {};
    }
}

Result<void> FilmTrack::seek(const MediaTime& time) {
    current_ = following_ = {};
    fields_.reset();
    damage_.reset();
    lastTime_ = MediaTime::invalid();
    const int64_t start = stream_->start_time == AV_NOPTS_VALUE ? 0 : stream_->start_time;
    // Decoding begins before the first picture is shown.
    waitsForKeyFrame_ = time > MediaTime::zero();
    nextTime_ = waitsForKeyFrame_ ? MediaTime::invalid() : startTime();
    const int64_t target = waitsForKeyFrame_ ? std::max(start, streamTime(time, stream_->time_base) + offset_)
                                             : start - streamTime({10, 1}, stream_->time_base);
    int status = 0;
    if (!leaps_.seek(*file_, *stream_, target))
        status = av_seek_frame(file_.get(), stream_->index, target, AVSEEK_FLAG_BACKWARD);
    // Some readers know of nothing before the first picture. Only from a search do they count their pictures anew.
    if (status < 0) status = av_seek_frame(file_.get(), stream_->index, target, 0);
    // A file that cannot be searched still plays from its beginning.
    if (status < 0) status = av_seek_frame(file_.get(), stream_->index, 0, AVSEEK_FLAG_BYTE);
    if (status < 0) return mediaError(QStringLiteral("Cannot search the film"), status);
    avcodec_flush_buffers(decoder_.get());
    return {};
}

bool FilmTrack::isAheadInSameGroup(const MediaTime& time) const {
    const int64_t now = streamTime(current_.timing.presentationTime, stream_->time_base) + offset_;
    const int64_t then = streamTime(time, stream_->time_base) + offset_;
    const AVIndexEntry* key = avformat_index_get_entry_from_timestamp(stream_, then, AVSEEK_FLAG_BACKWARD);
    if (key) return key->timestamp <= now;
    return time - current_.timing.presentationTime < MediaTime(1, 1);
}

MediaTime FilmTrack::startTime() const {
    if (stream_->start_time == AV_NOPTS_VALUE) return MediaTime::zero();
    return mediaTime(stream_->start_time - offset_, stream_->time_base);
}

// AVI and MPEG program streams have no time for the pictures that a decoder holds back to the end, some for hardly any.
SampleTiming FilmTrack::timingOf(const AVFrame& frame) const {
    SampleTiming timing;
    const AVRational base = stream_->time_base;
    const int64_t stamp = frame.best_effort_timestamp;
    timing.presentationTime = stamp == AV_NOPTS_VALUE ? nextTime_ : mediaTime(stamp - offset_, base);
    if (!timing.presentationTime.isValid()) return timing;
    timing.duration = durationOf(frame) > 0 ? mediaTime(durationOf(frame), base) : MediaTime::invalid();
    const AVRational rate = stream_->avg_frame_rate;
    if (rate.num <= 0 || rate.den <= 0) {
        const AVRational guessed = stream_->r_frame_rate;
        if (!timing.duration.isValid() && guessed.num > 0) timing.duration = MediaTime(guessed.den, guessed.num);
        return timing;
    }
    if (!timing.duration.isValid()) timing.duration = MediaTime(rate.den, rate.num);
    // Some containers keep times only to the millisecond: what lies within one of the frame rate's grid is meant to be
    // on it.
    if (base.den / base.num <= 1000) {
        const double tick = av_q2d(base), seconds = timing.presentationTime.seconds();
        const MediaTime exact(std::llround(seconds * av_q2d(rate)) * rate.den, rate.num);
        if (std::abs(exact.seconds() - seconds) < tick) timing.presentationTime = exact;
    }
    return timing;
}

} // namespace vela
