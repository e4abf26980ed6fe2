#include "platform/media/SoundTrack.h"

#include "platform/media/Resampling.h"
#include "platform/object/Try.h"

#include <algorithm>
#include <numeric>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libswresample/swresample.h>
}

namespace vela {

namespace {

constexpr int silenceBlock = 4096;
constexpr size_t framesAhead = 16;

// Containers round times, and those of single frames may be wrong by a frame. All in seconds.
constexpr double longestRounding = 0.0015;
constexpr double shortestStep = 0.003; // a jump this long is a gap if the frames behind it show it, too
constexpr double shortestGap = 0.05;   // a jump this long always is: it can be heard as out of step

int64_t floorTo(int64_t value, int64_t step) {
    return value - (value % step + step) % step;
}

// Where the first frame lies: where it says, unless most of those behind it disagree.
int64_t agreedPlace(std::vector<int64_t> places, int rate) {
    const int64_t own = places.front();
    const auto middle = places.begin() + std::ssize(places) / 2;
    std::ranges::nth_element(places, middle);
    return std::abs(*middle - own) <= longestRounding * rate ? own : *middle;
}

} // namespace

Result<std::unique_ptr<SoundTrack>> SoundTrack::open(const QString& path, const AssetTrack& track, int sampleRate,
                                                     int channels, const std::atomic<bool>* isCancelled) {
    std::unique_ptr<SoundTrack> sound(new SoundTrack);
    sound->path_ = path;
    sound->isCancelled_ = isCancelled;
    sound->leaps_ = StampLeaps::Reader(track.leaps);
    TRY(sound->openFile(track.index));
    sound->offset_ = streamTime(track.zeroStamp, sound->stream_->time_base);
    sound->packet_.reset(av_packet_alloc());
    sound->sampleRate_ = sampleRate;
    sound->ready_.resize(size_t(channels));
    return sound;
}

// At its beginning.
Result<void> SoundTrack::openFile(int stream) {
    TRY(auto file, openMediaFile(path_, stream, isCancelled_));
    TRY(auto decoder, openDecoder(file->streams[stream], DecoderThreads::Few));
    stream_ = file->streams[stream];
    file_ = std::move(file);
    decoder_ = std::move(decoder);
    leaps_.restart();
    decoded_.clear();
    isDecoded_ = false;
    failure_.reset();
    return {};
}

Result<void> SoundTrack::startAt(int64_t sample) {
    start_ = readyEnd_ = sample;
    // Decoders need what came just before, and the resampler, too.
    const MediaTime start(sample, sampleRate_);
    constexpr double before = 0.5;
    if (start.seconds() <= before) return {};
    mustHaveSound_ = false;
    for (double lead = before; lead < start.seconds(); lead *= 4)
        if (seekBefore(start - MediaTime::fromSeconds(lead, 1000))) return {};
    return openFile(stream_->index); // what cannot be searched is decoded from its beginning
}

// Seeks by any track: some files know the places of their pictures only, and some lead behind the time.
bool SoundTrack::seekBefore(const MediaTime& target) {
    std::vector<int> streams(file_->nb_streams);
    std::iota(streams.begin(), streams.end(), 0);
    std::swap(streams[0], streams[size_t(stream_->index)]);
    for (const int stream : streams) {
        const AVRational base = file_->streams[stream]->time_base;
        const int64_t time = streamTime(target, base) + av_rescale_q(offset_, stream_->time_base, base);
        const bool isThere = leaps_.seek(*file_, *file_->streams[stream], time);
        if (!isThere && av_seek_frame(file_.get(), stream, time, AVSEEK_FLAG_BACKWARD) < 0) continue;
        avcodec_flush_buffers(decoder_.get());
        decoded_.clear();
        isDecoded_ = false;
        decodeAhead();
        if (decoded_.empty()) continue;
        const int64_t first = decoded_.front()->best_effort_timestamp;
        const MediaTime start(start_, sampleRate_);
        if (first == AV_NOPTS_VALUE || mediaTime(first - offset_, stream_->time_base) <= start) return true;
    }
    return false;
}

Result<SoundTrack::Channels> SoundTrack::read(int frames) {
    auto count = [this] { return int64_t(ready_[0].size()); };
    while (count() < frames && !atEnd_) {
        TRY(produce());
        // What lies before the start was only needed to get there.
        const int64_t early = std::min(count(), start_ - (readyEnd_ - count()));
        if (early > 0) {
            for (auto& channel : ready_) channel.erase(channel.begin(), channel.begin() + early);
        }
    }
    if (count() == 0 && failure_) return *failure_;
    const int64_t taken = std::min<int64_t>(count(), frames);
    Channels result;
    for (auto& channel : ready_) {
        result.emplace_back(channel.begin(), channel.begin() + taken);
        channel.erase(channel.begin(), channel.begin() + taken);
    }
    return result;
}

// Moves one step on: a decoded frame, some silence, or the end.
Result<void> SoundTrack::produce() {
    decodeAhead();
    if (decoded_.empty()) { // the end: what the resampler still holds
        if (resampler_) feed(nullptr, 0);
        atEnd_ = true;
        if (mustHaveSound_ && !failure_) failure_ = damage_;
        return {};
    }
    const AVFrame& frame = *decoded_.front();
    if (!std::exchange(isAdopted_, true)) {
        TRY(adopt(frame));
    }
    if (silence_ > 0) {
        feedSilence();
        return {};
    }
    // A negative silence is sound that came already.
    const int count = samplesOf(frame), known = int(std::min<int64_t>(-silence_, count));
    silence_ = 0;
    const int bytes = av_get_bytes_per_sample(AVSampleFormat(frame.format));
    const bool isPlanar = av_sample_fmt_is_planar(AVSampleFormat(frame.format));
    std::vector<const uint8_t*> data(isPlanar ? size_t(inputChannels_) : 1);
    for (size_t i = 0; i < data.size(); ++i)
        data[i] = frame.extended_data[i] + size_t(known) * bytes * (isPlanar ? 1 : inputChannels_);
    if (known < count) feed(data.data(), count - known);
    decoded_.pop_front();
    isAdopted_ = false;
    return {};
}

// Movies tell how much of the last packet counts; an encoder has filled it up with silence.
int SoundTrack::samplesOf(const AVFrame& frame) const {
    const bool isLast = isDecoded_ && decoded_.size() == 1;
    const bool isExact = stream_->time_base.num == 1 && stream_->time_base.den == frame.sample_rate;
    const int64_t duration = isLast && isExact ? durationOf(frame) : 0;
    return duration > 0 ? int(std::min<int64_t>(duration, frame.nb_samples)) : frame.nb_samples;
}

// A damaged packet spoils its own sound only.
void SoundTrack::decodeAhead() {
    while (!isDecoded_ && decoded_.size() < framesAhead) {
        LibavPtr<AVFrame> frame(av_frame_alloc());
        int status = frame ? avcodec_receive_frame(decoder_.get(), frame.get()) : AVERROR(ENOMEM);
        if (status == 0 && frame->nb_samples > 0) {
            mustHaveSound_ = false;
            decoded_.push_back(std::move(frame));
        } else if (status == AVERROR(EAGAIN)) {
            const int read = readPacket(*file_, *packet_);
            if (read < 0 && read != AVERROR_EOF) failure_ = mediaError(QStringLiteral("Cannot read the sound"), read);
            const bool isOther = read == 0 && packet_->stream_index != stream_->index;
            if (read == 0 && !isOther) leaps_.mend(*stream_, *packet_);
            status = isOther ? 0 : avcodec_send_packet(decoder_.get(), read < 0 ? nullptr : packet_.get());
            av_packet_unref(packet_.get());
        } else if (status == AVERROR(ENOMEM)) {
            failure_ = mediaError(QStringLiteral("Cannot decode the sound"), status);
        }
        isDecoded_ = status == AVERROR_EOF || status == AVERROR(ENOMEM);
        if (status < 0 && !isDecoded_) damage_ = mediaError(QStringLiteral("Cannot decode the sound"), status);
    }
}

// The number of the next frame's first sample, as each of the decoded frames has it by its own time; up to a gap.
std::vector<int64_t> SoundTrack::placesOfNext() const {
    const int rate = decoded_.front()->sample_rate;
    std::vector<int64_t> places;
    int64_t before = 0;
    for (const auto& frame : decoded_) {
        if (frame->sample_rate != rate) break;
        const int64_t time = frame->pts != AV_NOPTS_VALUE ? frame->pts : frame->best_effort_timestamp;
        if (time != AV_NOPTS_VALUE) {
            const int64_t place = av_rescale_q(time - offset_, stream_->time_base, {1, rate}) - before;
            if (!places.empty() && std::abs(place - places.front()) >= shortestGap * rate) break;
            places.push_back(place);
        } else if (places.empty() && resampler_) {
            break; // it follows on the last one
        }
        before += frame->nb_samples;
    }
    return places;
}

// A small gap that was closed would leave all behind it early, and elsewhere than a search finds it.
int64_t SoundTrack::gapBefore(const std::vector<int64_t>& places) {
    if (places.empty()) return 0;
    const int64_t gap = places.front() - inputNext_;
    const auto [least, most] = std::ranges::minmax(places);
    const bool isStep = std::min(std::abs(gap), std::abs(gap - deviation_)) >= shortestStep * inputRate_ &&
                        places.size() == framesAhead && most - least <= longestRounding * inputRate_;
    const bool isGap = isStep || std::abs(gap) >= shortestGap * inputRate_;
    deviation_ = isGap ? 0 : gap;
    return isGap ? gap : 0;
}

// Makes the resampler fit the next frame, and finds out how far the frame lies behind the last one.
Result<void> SoundTrack::adopt(const AVFrame& frame) {
    const int rate = frame.sample_rate;
    const std::vector<int64_t> places = placesOfNext();
    const bool isFirst = !resampler_;
    if (isFirst || rate != inputRate_ || frame.format != inputFormat_ ||
        frame.ch_layout.nb_channels != inputChannels_) {
        if (!isFirst) feed(nullptr, 0);
        TRY(resampler_, makeResampler(rate, frame.format, frame.ch_layout, sampleRate_, int(ready_.size())));
        inputRate_ = rate, inputFormat_ = frame.format, inputChannels_ = frame.ch_layout.nb_channels;
        inputNext_ = av_rescale(readyEnd_, rate, sampleRate_);
    }
    if (!isFirst) {
        silence_ = gapBefore(places);
        return {};
    }
    // Begin where a sample of the track coincides with one of ours, so that the same moment always gives the same
    // samples.
    const int64_t place = places.empty() ? 0 : agreedPlace(places, rate);
    const int64_t step = rate / std::gcd(rate, sampleRate_);
    inputNext_ = floorTo(std::min(place, av_rescale(start_, rate, sampleRate_)), step);
    readyEnd_ = inputNext_ / step * (sampleRate_ / std::gcd(rate, sampleRate_));
    silence_ = place - inputNext_;
    return {};
}

void SoundTrack::feedSilence() {
    const int frames = int(std::min<int64_t>(silence_, silenceBlock));
    silence_ -= frames;
    const AVSampleFormat format = AVSampleFormat(inputFormat_);
    const bool isPlanar = av_sample_fmt_is_planar(format);
    const int bytes = frames * av_get_bytes_per_sample(format) * (isPlanar ? 1 : inputChannels_);
    const std::vector<uint8_t> zeros(size_t(bytes),
                                     format == AV_SAMPLE_FMT_U8 || format == AV_SAMPLE_FMT_U8P ? 128 : 0);
    const std::vector<const uint8_t*> data(isPlanar ? size_t(inputChannels_) : 1, zeros.data());
    feed(data.data(), frames);
}

// Without data, takes out what the resampler still holds.
void SoundTrack::feed(const uint8_t* const* data, int frames) {
    inputNext_ += frames;
    const int room = swr_get_out_samples(resampler_.get(), frames);
    const size_t before = ready_[0].size();
    std::vector<uint8_t*> to;
    for (auto& channel : ready_) {
        channel.resize(before + size_t(std::max(room, 0)));
        to.push_back(reinterpret_cast<uint8_t*>(channel.data() + before));
    }
    const int made =
        room > 0
            ? std::max(0, swr_convert(resampler_.get(), to.data(), room, const_cast<const uint8_t**>(data), frames))
            : 0;
    if (inputChannels_ > int(to.size())) {
        std::vector<float*> samples;
        for (auto& channel : ready_) samples.push_back(channel.data() + before);
        limiter_.limit(samples, made);
    }
    for (auto& channel : ready_) channel.resize(before + size_t(made));
    readyEnd_ += made;
}

} // namespace vela
