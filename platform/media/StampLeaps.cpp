#include "platform/media/StampLeaps.h"

#include "platform/media/Libav.h"

#include <QFileInfo>
#include <QHash>
#include <algorithm>
#include <mutex>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

namespace vela {

namespace {

constexpr AVRational ticks{1, 90000};
constexpr int64_t second = 90000;
constexpr int64_t longestStepBack = second / 4, longestGap = 10 * second, longestGapOfOne = 60 * second;
constexpr int64_t longestOverlap = second / 10;                     // by which the tracks of a clip differ at its ends
constexpr int64_t readThrough = 64 << 20, countedThrough = 1 << 30; // bytes
constexpr int64_t looks = 128, closestLook = 4 << 20;
constexpr qsizetype mostRemembered = 200;

int64_t ticksOf(const AVStream& stream, int64_t stamp) {
    return av_rescale_q(stamp, stream.time_base, ticks);
}

std::optional<int64_t> decodingTime(const AVStream& stream, const AVPacket& packet) {
    const int64_t stamp = packet.dts != AV_NOPTS_VALUE ? packet.dts : packet.pts;
    return stamp != AV_NOPTS_VALUE ? std::optional(ticksOf(stream, stamp)) : std::nullopt;
}

// What was found of a file, by its name, size and date.
struct Remembered {
    std::mutex mutex;
    QHash<QString, std::shared_ptr<const StampLeaps>> leaps;
};

} // namespace

StampLeaps::Kind StampLeaps::kindOf(const AVStream& stream) {
    return stream.codecpar->codec_type == AVMEDIA_TYPE_VIDEO ? Picture : Sound;
}

// ---- Finding them

// Follows the first track of each kind.
class StampLeaps::Search {
public:
    Search(AVFormatContext& file, StampLeaps& found) : file_(file), found_(found), packet_(av_packet_alloc()) {
        for (unsigned i = 0; i < file.nb_streams; ++i) {
            AVStream* stream = file.streams[i];
            const AVMediaType type = stream->codecpar->codec_type;
            const bool isTrack = (type == AVMEDIA_TYPE_VIDEO && !(stream->disposition & AV_DISPOSITION_ATTACHED_PIC)) ||
                                 type == AVMEDIA_TYPE_AUDIO;
            Track* track = isTrack ? &tracks_[kindOf(*stream)] : nullptr;
            if (track && !track->stream)
                track->stream = stream;
            else
                stream->discard = AVDISCARD_ALL;
        }
    }

    // From where the file is to the byte.
    void read(int64_t to = INT64_MAX) {
        while (readPacket(file_, *packet_) >= 0) {
            if (Track* track = trackOf(*packet_)) take(*track);
            const int64_t position = packet_->pos;
            av_packet_unref(packet_.get());
            if (position >= to) break;
        }
    }

    // Compares places that lie evenly in the file, and reads between those whose times don't fit.
    void look(int64_t size) {
        std::vector<Place> places;
        for (int64_t i = 0; i < looks; ++i)
            if (const auto place = placeAt(size / looks * i);
                place && (places.empty() || place->position > places.back().position))
                places.push_back(*place);
        if (places.size() < 3) return;
        std::vector<int64_t> steps;
        for (size_t i = 1; i < places.size(); ++i) steps.push_back(places[i].time - places[i - 1].time);
        const auto middle = steps.begin() + std::ssize(steps) / 2;
        std::ranges::nth_element(steps, middle);
        ticksPerByte_ = double(std::max<int64_t>(*middle, 0)) / (double(size) / looks);
        for (size_t i = 1; i < places.size(); ++i) lookBetween(places[i - 1], places[i]);
        goTo(std::max<int64_t>(0, size - closestLook));
        read();
    }

private:
    struct Track {
        const AVStream* stream = nullptr;
        size_t stretch = 0;
        int64_t position = 0;
        std::optional<int64_t> next; // the time behind the last packet
    };
    struct Place {
        int64_t position, time;
    };

    Track* trackOf(const AVPacket& packet) {
        const auto found = std::ranges::find_if(
            tracks_, [&](const Track& track) { return track.stream && track.stream->index == packet.stream_index; });
        return found != tracks_.end() ? &*found : nullptr;
    }

    void goTo(int64_t position) {
        av_seek_frame(&file_, -1, position, AVSEEK_FLAG_BYTE);
        for (Track& track : tracks_) track.next.reset(), track.stretch = found_.stretches_.size() - 1;
    }

    std::optional<Place> placeAt(int64_t position) {
        goTo(position);
        const Track& track = tracks_[tracks_[Picture].stream ? Picture : Sound];
        std::optional<Place> place;
        while (!place && readPacket(file_, *packet_) >= 0) {
            const auto time = trackOf(*packet_) == &track ? decodingTime(*track.stream, *packet_) : std::nullopt;
            if (time && packet_->pos >= 0) place = Place{packet_->pos, *time};
            av_packet_unref(packet_.get());
        }
        return place;
    }

    bool mayLeapBetween(const Place& from, const Place& to) const {
        const int64_t step = to.time - from.time;
        return step < 0 || double(step) > 4 * ticksPerByte_ * double(to.position - from.position) + longestGap;
    }

    void lookBetween(const Place& from, const Place& to) {
        if (!mayLeapBetween(from, to)) return;
        const auto middle =
            to.position - from.position > closestLook ? placeAt((from.position + to.position) / 2) : std::nullopt;
        if (middle && middle->position > from.position && middle->position < to.position) {
            lookBetween(from, *middle);
            lookBetween(*middle, to);
        } else {
            goTo(from.position);
            read(to.position + closestLook / 4);
        }
    }

    void take(Track& track) {
        if (packet_->pos >= 0) track.position = packet_->pos;
        const auto time = decodingTime(*track.stream, *packet_);
        if (!time) return;
        if (track.next && !fits(track, *time)) leap(track, *time);
        const int64_t shift = found_.stretches_[track.stretch].shift,
                      length = ticksOf(*track.stream, packet_->duration);
        track.next = *time + shift + length;
        const int64_t shown = packet_->pts != AV_NOPTS_VALUE ? ticksOf(*track.stream, packet_->pts) : *time;
        const MediaTime end(shown + shift + length, second);
        MediaTime& latest = found_.ends_[kindOf(*track.stream)];
        if (!latest.isValid() || end > latest) latest = end;
    }

    // A track whose samples come seldom may be far behind the other.
    bool fits(const Track& track, int64_t time) const {
        const int64_t now = time + found_.stretches_[track.stretch].shift;
        const int64_t latest =
            std::max(tracks_[Picture].next.value_or(INT64_MIN), tracks_[Sound].next.value_or(INT64_MIN));
        return now >= *track.next - longestStepBack && now <= latest + longestGap;
    }

    // The other track may have leapt already. Then this one goes along, and pictures follow each other without a gap.
    void leap(Track& track, int64_t time) {
        const Kind kind = kindOf(*track.stream);
        auto& stretches = found_.stretches_;
        while (++track.stretch < stretches.size() && !fits(track, time)) {
        }
        if (track.stretch == stretches.size()) {
            stretches.push_back({{INT64_MAX, INT64_MAX}, *track.next - time, *track.next});
        } else {
            const int64_t late = time + stretches[track.stretch].shift - *track.next;
            if (late < -longestOverlap || (kind == Picture && late < longestOverlap)) {
                stretches[track.stretch].shift -= late;
                for (Track& other : tracks_)
                    if (other.next && &other != &track && other.stretch == track.stretch) *other.next -= late;
            }
        }
        stretches[track.stretch].positions[kind] = track.position;
    }

    AVFormatContext& file_;
    StampLeaps& found_;
    const LibavPtr<AVPacket> packet_;
    std::array<Track, 2> tracks_;
    double ticksPerByte_ = 0;
};

std::shared_ptr<const StampLeaps> StampLeaps::find(AVFormatContext& file) {
    const bool mayLeap = file.iformat->flags & AVFMT_TS_DISCONT;
    const int64_t size = file.pb ? avio_size(file.pb) : 0;
    const bool isGuessed = file.duration_estimation_method == AVFMT_DURATION_FROM_BITRATE && size <= countedThrough;
    if (size <= 0 || (!mayLeap && !isGuessed)) return nullptr;

    static auto* remembered = new Remembered;
    const QFileInfo info(QString::fromUtf8(file.url).remove(0, int(qstrlen("file:"))));
    const QString key =
        QStringLiteral("%1 %2 %3").arg(info.filePath()).arg(size).arg(info.lastModified().toMSecsSinceEpoch());
    if (std::lock_guard lock(remembered->mutex); remembered->leaps.contains(key)) return remembered->leaps[key];

    const auto found = std::make_shared<StampLeaps>();
    Search search(file, *found);
    if (size <= readThrough || isGuessed)
        search.read();
    else
        search.look(size);
    std::lock_guard lock(remembered->mutex);
    if (remembered->leaps.size() >= mostRemembered) remembered->leaps.clear();
    remembered->leaps.insert(key, found);
    return found;
}

// ---- Reading

void StampLeaps::Reader::mend(const AVStream& stream, AVPacket& packet) {
    if (!leaps_) return;
    if (packet.pos >= 0) position_ = packet.pos;
    const Kind kind = kindOf(stream);
    const auto& stretches = leaps_->stretches_;
    const auto stretch = std::find_if(stretches.rbegin(), stretches.rend(),
                                      [&](const Stretch& each) { return each.positions[kind] <= position_; });
    const int64_t shift = stretch != stretches.rend() ? stretch->shift : 0;
    if (const auto time = decodingTime(stream, packet)) {
        const int64_t now = *time + shift + shift_;
        if (next_ && (now < *next_ - longestStepBack || now > *next_ + longestGapOfOne)) shift_ += *next_ - now;
        next_ = *time + shift + shift_ + ticksOf(stream, packet.duration);
    }
    const int64_t whole = av_rescale_q(shift + shift_, ticks, stream.time_base);
    for (int64_t* stamp : {&packet.pts, &packet.dts})
        if (*stamp != AV_NOPTS_VALUE) *stamp += whole;
}

void StampLeaps::Reader::restart() {
    position_ = shift_ = 0;
    next_.reset();
}

// By halves, as the library's own search takes it that stamps only grow.
bool StampLeaps::Reader::seek(AVFormatContext& file, const AVStream& stream, int64_t stamp) {
    restart();
    if (!leaps_ || leaps_->stretches_.size() < 2) return false;
    constexpr int64_t closeEnough = 1 << 18;
    const Kind kind = kindOf(stream);
    const int64_t time = ticksOf(stream, stamp);
    int64_t from = 0, to = avio_size(file.pb);
    for (const Stretch& stretch : leaps_->stretches_) {
        if (stretch.positions[kind] == INT64_MAX) continue;
        (stretch.begin <= time ? from : to) = stretch.positions[kind];
        if (stretch.begin > time) break;
    }
    const LibavPtr<AVPacket> packet(av_packet_alloc());
    while (to - from > closeEnough) {
        const int64_t middle = (from + to) / 2;
        av_seek_frame(&file, -1, middle, AVSEEK_FLAG_BYTE);
        std::optional<int64_t> found;
        while (!found && readPacket(file, *packet) >= 0) {
            if (packet->stream_index == stream.index && packet->pos >= 0) {
                mend(stream, *packet);
                found = decodingTime(stream, *packet);
            }
            av_packet_unref(packet.get());
        }
        restart();
        (found && *found <= time ? from : to) = middle;
    }
    return av_seek_frame(&file, -1, from, AVSEEK_FLAG_BYTE) >= 0;
}

} // namespace vela
