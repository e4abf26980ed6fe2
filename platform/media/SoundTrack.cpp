#include "media/SoundTrack.h"

#include "media/Resampling.h"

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

int64_t floorTo(int64_t value, int64_t step) {
    return value - (value % step + step) % step;
}

} // namespace

Result<std::unique_ptr<SoundTrack>> SoundTrack::open(const QString& path, const AssetTrack& track, int sampleRate,
                                                     int channels, const std::atomic<bool>* isCancelled) {
    auto file = openMediaFile(path, track.index, isCancelled);
    if (!file) return file.error();
    AVStream* stream = (*file)->streams[track.index];
    auto decoder = openDecoder(stream, DecoderThreads::Few);
    if (!decoder) return decoder.error();
    std::unique_ptr<SoundTrack> sound(new SoundTrack);
    sound->stream_ = stream;
    sound->offset_ = streamTime(track.zeroStamp, stream->time_base);
    sound->file_ = std::move(*file);
    sound->decoder_ = std::move(*decoder);
    sound->packet_.reset(av_packet_alloc());
    sound->frame_.reset(av_frame_alloc());
    sound->sampleRate_ = sampleRate;
    sound->ready_.resize(size_t(channels));
    return sound;
}

Result<void> SoundTrack::startAt(int64_t sample) {
    start_ = readyEnd_ = sample;
    // Decoders need what came just before, and the resampler, too.
    const MediaTime target = MediaTime(sample, sampleRate_) - MediaTime(1, 2);
    if (target <= MediaTime::zero()) return {};
    const int64_t time = streamTime(target, stream_->time_base) + offset_;
    if (int status = av_seek_frame(file_.get(), stream_->index, time, AVSEEK_FLAG_BACKWARD); status < 0) {
        // A file that cannot be searched is decoded from its beginning.
        status = av_seek_frame(file_.get(), stream_->index, 0, AVSEEK_FLAG_BYTE);
        if (status < 0) return mediaError(QStringLiteral("Cannot search the sound"), status);
    }
    avcodec_flush_buffers(decoder_.get());
    return {};
}

Result<SoundTrack::Channels> SoundTrack::read(int frames) {
    auto count = [this] { return int64_t(ready_[0].size()); };
    while (count() < frames && !atEnd_) {
        if (auto produced = produce(); !produced) return produced.error();
        // What lies before the start was only needed to get there.
        const int64_t early = std::min(count(), start_ - (readyEnd_ - count()));
        if (early > 0) {
            for (auto& channel : ready_) channel.erase(channel.begin(), channel.begin() + early);
        }
    }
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
    if (!hasFrame_) {
        if (auto decoded = decode(); !decoded) return decoded;
        if (!hasFrame_) { // the end: what the resampler still holds
            if (resampler_) feed(nullptr, 0);
            atEnd_ = true;
            return damage_ ? Result<void>(*damage_) : Result<void>();
        }
        if (auto adopted = adopt(); !adopted) return adopted;
    }
    if (silence_ > 0) {
        feedSilence();
        return {};
    }
    // A negative silence is sound that came already.
    const int known = int(std::min<int64_t>(-silence_, frame_->nb_samples));
    silence_ = 0;
    const int bytes = av_get_bytes_per_sample(AVSampleFormat(frame_->format));
    const bool isPlanar = av_sample_fmt_is_planar(AVSampleFormat(frame_->format));
    std::vector<const uint8_t*> data(isPlanar ? size_t(inputChannels_) : 1);
    for (size_t i = 0; i < data.size(); ++i)
        data[i] = frame_->extended_data[i] + size_t(known) * bytes * (isPlanar ? 1 : inputChannels_);
    if (known < frame_->nb_samples) feed(data.data(), frame_->nb_samples - known);
    hasFrame_ = false;
    return {};
}

Result<void> SoundTrack::decode() {
    for (;;) {
        int status = avcodec_receive_frame(decoder_.get(), frame_.get());
        if (status == 0) {
            damage_.reset();
            hasFrame_ = frame_->nb_samples > 0;
            if (hasFrame_) return {};
            continue;
        }
        if (status == AVERROR_EOF) return {};
        if (status != AVERROR(EAGAIN)) {
            damage_ = mediaError(QStringLiteral("Cannot decode the sound"), status);
            continue;
        }
        status = av_read_frame(file_.get(), packet_.get());
        if (status < 0 && status != AVERROR_EOF) return mediaError(QStringLiteral("Cannot read the sound"), status);
        const bool isOther = status == 0 && packet_->stream_index != stream_->index;
        if (!isOther) status = avcodec_send_packet(decoder_.get(), status == AVERROR_EOF ? nullptr : packet_.get());
        av_packet_unref(packet_.get());
        if (!isOther && status < 0 && status != AVERROR_EOF)
            damage_ = mediaError(QStringLiteral("Cannot decode the sound"), status);
    }
}

// Makes the resampler fit the decoded frame, and finds out how far the frame lies behind the last one.
Result<void> SoundTrack::adopt() {
    const int rate = frame_->sample_rate;
    const int64_t time = frame_->pts != AV_NOPTS_VALUE ? frame_->pts : frame_->best_effort_timestamp;
    const int64_t place =
        time == AV_NOPTS_VALUE ? inputNext_ : av_rescale_q(time - offset_, stream_->time_base, {1, rate});
    const bool isFirst = !resampler_;
    if (isFirst || rate != inputRate_ || frame_->format != inputFormat_ ||
        frame_->ch_layout.nb_channels != inputChannels_) {
        if (!isFirst) feed(nullptr, 0);
        auto resampler = makeResampler(rate, frame_->format, frame_->ch_layout, sampleRate_, int(ready_.size()));
        if (!resampler) return resampler.error();
        resampler_ = std::move(*resampler);
        inputRate_ = rate, inputFormat_ = frame_->format, inputChannels_ = frame_->ch_layout.nb_channels;
        inputNext_ = av_rescale(readyEnd_, rate, sampleRate_);
    }
    if (isFirst) {
        // Begin where a sample of the track coincides with one of ours, so that the same moment always gives the same
        // samples.
        const int64_t step = rate / std::gcd(rate, sampleRate_);
        inputNext_ = floorTo(std::min(place, av_rescale(start_, rate, sampleRate_)), step);
        readyEnd_ = inputNext_ / step * (sampleRate_ / std::gcd(rate, sampleRate_));
    }
    silence_ = place - inputNext_;
    // Many containers round times: only what can be heard as out of step is a gap.
    if (!isFirst && std::abs(silence_) < rate / 20) silence_ = 0;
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
    for (auto& channel : ready_) channel.resize(before + size_t(made));
    readyEnd_ += made;
}

} // namespace vela
