#include "app/core/audio/players/SampleBufferTimeline.h"

#include "platform/audio/AudioUnit.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace vela {

namespace {

constexpr double Inexactness = 0.002; // s; times may be rounded by so much, and must not tear the sound

} // namespace

SampleBufferTimeline::SampleBufferTimeline(const SampleBuffer& first, uint64_t hostTime)
    : format_(first.format->audio),
      start_(first.presentationTime()),
      startHostTime_(hostTime),
      end_(frameAt(start_)),
      position_(end_) {}

int64_t SampleBufferTimeline::frameAt(const MediaTime& time) const {
    return time.scaledTo(int32_t(format_.sampleRate)).value;
}

int64_t SampleBufferTimeline::hostTimeOf(const MediaTime& time) const {
    return int64_t(startHostTime_) + std::llround((time - start_).seconds() * 1e9);
}

void SampleBufferTimeline::add(const SampleBufferRef& sound) {
    int64_t start = frameAt(sound->presentationTime());
    if (std::abs(double(start - end_)) <= Inexactness * format_.sampleRate) start = end_;
    end_ = start + sound->sampleCount;
    auto pieces = std::make_unique<Pieces>(*pieces_.read());
    std::erase_if(*pieces, [played = position_.load()](const Piece& piece) { return piece.end <= played; });
    pieces->push_back({start, end_, sound});
    pieces_.publish(std::move(pieces));
}

void SampleBufferTimeline::clear() {
    pieces_.publish(std::make_unique<Pieces>());
}

// What the device's clock is off is made up for within some 20 s, too slowly to be heard.
void SampleBufferTimeline::follow(uint64_t hostTime, int64_t frame) {
    const double passed = double(int64_t(hostTime - followedSince_)) / 1e9;
    double late = passed - double(frame - followedFrom_) / format_.sampleRate; // s
    if (!followedSince_ || std::abs(late) > 0.5) {                             // it begins, or the device had stopped
        followedSince_ = hostTime;
        followedFrom_ = frame;
        late = 0;
    }
    speed_ = 1 + std::clamp(late / 20, -5e-4, 5e-4);
}

AudioStatus SampleBufferTimeline::render(uint32_t& flags, const AudioTimeStamp& time, uint32_t frames,
                                         const AudioBufferList& buffers) {
    int64_t from = position_;
    // A first buffer of silence lets those who bring sound as it arises stay ahead of the device.
    if (!hasBegun_)
        from += startHostTime_
                    ? std::llround(double(int64_t(time.hostTime - startHostTime_)) / 1e9 * format_.sampleRate)
                    : -int64_t(frames);
    hasBegun_ = true;
    follow(time.hostTime, from);
    const int64_t to = from + frames;
    for (const AudioBuffer& buffer : buffers) std::memset(buffer.data, 0, frames * sizeof(float));
    bool isSilent = true;
    const auto pieces = pieces_.read();
    for (const Piece& piece : *pieces) {
        const int64_t begin = std::max(from, piece.start), end = std::min(to, piece.end);
        if (begin >= end) continue;
        isSilent = false;
        for (uint32_t i = 0; i < std::min(buffers.count, format_.channelsPerFrame); ++i)
            std::memcpy(buffers[i].samples() + (begin - from), piece.sound->channel(int(i)) + (begin - piece.start),
                        size_t(end - begin) * sizeof(float));
    }
    for (const AudioBuffer& buffer : buffers) cleanSamples(buffer.samples(), frames);
    if (isSilent) flags |= AudioOutputIsSilence;
    position_ = to;
    return AudioOk;
}

} // namespace vela
