#include "platform/media/live/LiveTracks.h"

#include "platform/media/Resampling.h"
#include "platform/media/live/RawPictures.h"
#include "platform/threads/HostClock.h"

#include <numeric>
#include <thread>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libswresample/swresample.h>
}

namespace vela {

namespace {

constexpr double leapBack = 2, leapAhead = 10; // s
constexpr double readAhead = 0.25;             // s, of a sender that can wait
constexpr size_t mostPictures = 128;           // that wait, whatever their times say
constexpr int mostUndecoded = 200;             // packets; a decoder so far behind goes on with the next key frame
constexpr int largestPiece = 4096;             // frames of sound
// Of a picture. Whoever can send here could else fill the memory with a few kilobytes.
constexpr int64_t mostPixels = 8192 * 4320;
constexpr int32_t timescale = 90000;
// Sound waits with who plays it, so that no thread of ours has to wake up in time. That one takes it by the buffer.
constexpr double soundLead = 0.3, soundBuffer = 0.015; // s
// Pictures have yet to be converted when they are handed on, and renderers ask for them before their time.
constexpr double leastPictureLead = 0.02, greatestPictureLead = 0.05; // s

void nap() {
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
}

// Those of television are often not square. A ratio that no camera has is a mistake, and counts as none.
QSize pixelAspectOf(const AVFrame& picture) {
    const AVRational aspect = picture.sample_aspect_ratio;
    const double ratio = aspect.den > 0 ? av_q2d(aspect) : 0;
    if (ratio < 0.25 || ratio > 4) return {1, 1};
    const int divisor = std::gcd(aspect.num, aspect.den);
    return {aspect.num / divisor, aspect.den / divisor};
}

} // namespace

LiveTracks::LiveTracks(const LiveStream& stream, RawPictures* raw)
    : stream_(stream),
      raw_(raw),
      pictures_("LivePictures", clock_, greatestPictureLead),
      sounds_("LiveSound", clock_, soundLead) {
    // A camera's server hands over what it has held until it was asked to play.
    if (stream.isStored || stream.rtspAddress) backlog_.emplace();
}

LiveTracks::~LiveTracks() {
    decoding_.sync([] {});
}

bool LiveTracks::take(const AVStream& stream, const AVPacket& packet) {
    const AVMediaType type = stream.codecpar->codec_type;
    if ((type != AVMEDIA_TYPE_VIDEO && type != AVMEDIA_TYPE_AUDIO) || packet.size == 0) return false;
    const PixelBufferRef picture = raw_ && type == AVMEDIA_TYPE_VIDEO ? raw_->next() : nullptr;
    Track& track = type == AVMEDIA_TYPE_VIDEO ? video_ : audio_;
    if (!track.stream) track.stream = &stream;
    if (track.stream == &stream && open(track, packet)) {
        if (picture)
            addRawPicture(picture, packet);
        else if (&track == &video_ && !stream_.isStored)
            decodePicture(packet);
        else // a sender that is to be made to wait must be read no faster than this
            decode(track, &packet);
    }
    return hasSample_.exchange(false);
}

void LiveTracks::decodePicture(const AVPacket& packet) {
    awaitsKey_ = (awaitsKey_ && !(packet.flags & AV_PKT_FLAG_KEY)) || undecoded_ > mostUndecoded;
    const std::shared_ptr<AVPacket> copy(awaitsKey_ ? nullptr : av_packet_clone(&packet),
                                         [](AVPacket* one) { av_packet_free(&one); });
    if (!copy) return;
    ++undecoded_;
    decoding_.async([this, copy] {
        if (!stream_.isCancelled()) decode(video_, copy.get());
        --undecoded_;
    });
}

bool LiveTracks::open(Track& track, const AVPacket& packet) {
    if (track.decoder || track.hasFailed) return !track.hasFailed;
    // Each thread of a decoder adds a picture of delay, so only streams that are too heavy for few get many.
    const AVCodecParserContext* parser = av_stream_get_parser(track.stream);
    const bool isVideo = &track == &video_;
    if (isVideo && parser && parser->width == 0 && !(packet.flags & AV_PKT_FLAG_KEY)) return false;
    const QSize size = isVideo && parser ? QSize(parser->width, parser->height) : QSize(0, 0);
    const int64_t pixels = int64_t(size.width()) * size.height();
    const bool isHeavy =
        isVideo && parser && (track.stream->codecpar->codec_id == AV_CODEC_ID_HEVC || pixels > 2048 * 1088);
    auto opened = openDecoder(track.stream, isHeavy ? DecoderThreads::Many : DecoderThreads::Few, size, mostPixels);
    if (pixels > mostPixels)
        opened = mediaError(
            QStringLiteral("Pictures of %1 × %2 are too large for a stream").arg(size.width()).arg(size.height()));
    track.hasFailed = !opened;
    if (opened) track.decoder = std::move(*opened);
    std::lock_guard lock(mutex_);
    if (track.hasFailed) stream_.onRemark(opened.error().localizedDescription());
    return !track.hasFailed;
}

// What is damaged is passed over: the next key frame mends it.
void LiveTracks::decode(Track& track, const AVPacket* packet) {
    avcodec_send_packet(track.decoder.get(), packet);
    for (;; hasSample_ = true) {
        LibavPtr<AVFrame> frame(av_frame_alloc());
        if (!frame || avcodec_receive_frame(track.decoder.get(), frame.get()) < 0) return;
        if (&track == &video_)
            addPicture(std::move(frame));
        else
            addSound(*frame);
    }
}

// After a leap both tracks go on where they were, with the same shift.
double LiveTracks::timeOf(Track& track, const AVFrame& frame) {
    std::lock_guard lock(mutex_);
    double time = track.last ? *track.last + track.duration : latestTime_.value_or(0);
    if (&track == &video_ && !stream_.isTimed()) {
        time = hostSeconds();
    } else if (frame.best_effort_timestamp != AV_NOPTS_VALUE) {
        const double stamp = double(frame.best_effort_timestamp) * av_q2d(track.stream->time_base);
        const auto fits = [&](double shift) {
            return !latestTime_ ||
                   (stamp + shift > *latestTime_ - leapBack && stamp + shift < *latestTime_ + leapAhead);
        };
        if (!fits(track.shift)) track.shift = latestShift_ = fits(latestShift_) ? latestShift_ : time - stamp;
        time = stamp + track.shift;
    }
    latestTime_ = track.last = time;
    return time;
}

void LiveTracks::describe(Track& track, const QString& description) {
    if (std::exchange(track.description, description) == description) return;
    std::lock_guard lock(mutex_);
    stream_.onRemark(description);
}

// Lets a sample in. It must be there `need` seconds before it is due. A sender that can wait does so when it is early.
bool LiveTracks::arrive(PlayoutClock::Track track, double time, double need) {
    if (stream_.isStored && !begin_) {
        const double passedOver = stream_.passedOver();
        begin_ = passedOver > 0 ? time + passedOver : -INFINITY;
    }
    if (begin_ && time < *begin_) return false;
    const auto canWait = [&] { return stream_.isStored && (isEndless_ || stream_.isStored()); };
    const auto isEarly = [&] { return clock_.due(time).value_or(0) > hostSeconds() + readAhead; };
    while (canWait() && isEarly() && !stream_.isCancelled()) {
        clock_.senderWaited();
        nap();
    }
    if (!canWait() && isOld(time)) return false;
    clock_.arrived(track, time, hostSeconds() + need);
    return true;
}

bool LiveTracks::isOld(double time) {
    std::lock_guard lock(mutex_);
    if (!backlog_) return false;
    isEndless_ = backlog_->isEndless(time);
    if (!isEndless_ && backlog_->isLeft(time, hostSeconds())) return true;
    backlog_.reset();
    clock_.restart();
    return false;
}

void LiveTracks::addRawPicture(const PixelBufferRef& picture, const AVPacket& packet) {
    LibavPtr<AVFrame> frame(av_frame_alloc()); // only tells of it
    if (!frame) return;
    frame->width = picture->width(), frame->height = picture->height();
    frame->best_effort_timestamp = packet.pts != AV_NOPTS_VALUE ? packet.pts : packet.dts;
    addPicture(std::move(frame), picture);
    hasSample_ = true;
}

void LiveTracks::addPicture(LibavPtr<AVFrame> decoded, const PixelBufferRef& converted) {
    const std::optional<double> before = video_.last;
    const double time = timeOf(video_, *decoded);
    if (before && time - *before > 0.002 && time - *before < 1) frameDuration_ = time - *before;
    video_.duration = frameDuration_;
    describe(video_, QStringLiteral("Picture: %1, %2 × %3")
                         .arg(avcodec_get_name(video_.decoder->codec_id))
                         .arg(decoded->width)
                         .arg(decoded->height));
    if (!fields_ && decoded->interlaced_frame) fields_ = std::make_unique<Deinterlacer>();
    const FilmTrack::Picture picture{
        std::move(decoded),
        {MediaTime::fromSeconds(frameDuration_, timescale), MediaTime::fromSeconds(time, timescale)}};
    if (fields_ && fields_->add(picture)) return addFields();
    handOn(picture, converted);
}

void LiveTracks::addFields() {
    while (const auto picture = fields_->take()) handOn(picture);
}

void LiveTracks::handOn(const FilmTrack::Picture& picture, const PixelBufferRef& converted) {
    const double time = picture.timing.presentationTime.seconds();
    const double lead = std::clamp(frameDuration_, leastPictureLead, greatestPictureLead);
    pictures_.setLead(lead);
    if (!arrive(PlayoutClock::Track::Picture, time, lead) || pictures_.size() >= mostPictures) return;
    pictures_.add(time, [this, picture, converted](double due) {
        if (hostSeconds() - due > 0.1 && pictures_.size() > 0) return; // the machine is behind
        PixelBufferRef image = converted;
        if (!image) {
            const auto fresh = converter_.convert(*picture.frame);
            if (!fresh) return;
            fresh->attachments.pixelAspect = pixelAspectOf(*picture.frame);
            image = fresh;
        }
        stream_.onPicture(
            SampleBuffer::video(image, {picture.timing.duration, MediaTime::fromSeconds(due, timescale)}));
    });
}

void LiveTracks::addSound(const AVFrame& frame) {
    constexpr int rate = LiveStream::sampleRate;
    if (frame.sample_rate <= 0) return;
    const QString before = audio_.description;
    describe(audio_, QStringLiteral("Sound: %1, %2 Hz, channels: %3")
                         .arg(avcodec_get_name(audio_.decoder->codec_id))
                         .arg(frame.sample_rate)
                         .arg(frame.ch_layout.nb_channels));
    if (audio_.description != before) {
        auto made = makeResampler(frame.sample_rate, frame.format, frame.ch_layout, rate, 2);
        resampler_ = made ? std::move(*made) : nullptr;
    }
    double time = timeOf(audio_, frame);
    audio_.duration = double(frame.nb_samples) / frame.sample_rate;
    if (!resampler_ || !arrive(PlayoutClock::Track::Sound, time, soundBuffer)) return;
    for (int count = frame.nb_samples;; count = 0) {
        float planes[2][largestPiece];
        uint8_t* into[] = {reinterpret_cast<uint8_t*>(planes[0]), reinterpret_cast<uint8_t*>(planes[1])};
        const int frames =
            swr_convert(resampler_.get(), into, largestPiece, const_cast<const uint8_t**>(frame.extended_data), count);
        if (frames <= 0) return;
        if (frame.ch_layout.nb_channels > 2) limiter_.limit(std::array{planes[0], planes[1]}, frames);
        QByteArray bytes;
        for (uint8_t* plane : into) bytes.append(reinterpret_cast<char*>(plane), frames * qsizetype(sizeof(float)));
        sounds_.add(time, [this, frames, bytes](double due) {
            stream_.onSound(SampleBuffer::audio(AudioStreamDescription::planarFloat(rate, 2), frames, bytes,
                                                MediaTime::fromSeconds(due, rate)));
        });
        time += double(frames) / rate;
    }
}

void LiveTracks::finish() {
    decoding_.sync([] {});
    for (Track* track : {&video_, &audio_})
        if (track->decoder) decode(*track, nullptr);
    if (fields_ && fields_->add({})) addFields();
    while (pictures_.size() + sounds_.size() > 0 && !stream_.isCancelled()) nap();
}

} // namespace vela
