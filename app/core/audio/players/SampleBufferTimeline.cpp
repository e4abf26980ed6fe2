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

AudioStatus SampleBufferTimeline::render(uint32_t& flags, const AudioTimeStamp& time, uint32_t frames,
                                         const AudioBufferList& buffers) {
    if (!begunAt_) {
        begunAt_ = time.hostTime;
        position_ = begunFrom_ = firstFrame(time.hostTime, frames);
    }
    const int64_t due = begunFrom_ + framesBetween(begunAt_, time.hostTime, format_.sampleRate);
    const uint32_t late = lateness_.follow(due - position_, frames);
    if (late) seam_.jump();
    const int64_t from = position_ + late, to = from + frames;
    if (!seam_.fill(buffers, copy(from, frames, buffers) ? frames : 0, frames)) flags |= AudioOutputIsSilence;
    position_ = to;
    return AudioOk;
}

// Without a host time a first buffer of silence lets those who bring sound as it arises stay ahead of the device.
int64_t SampleBufferTimeline::firstFrame(uint64_t hostTime, uint32_t frames) const {
    if (!startHostTime_) return position_ - frames;
    return position_ + std::llround(double(int64_t(hostTime - startHostTime_)) / 1e9 * format_.sampleRate);
}

// False when there is nothing to hear.
bool SampleBufferTimeline::copy(int64_t from, uint32_t frames, const AudioBufferList& buffers) const {
    const int64_t to = from + frames;
    for (const AudioBuffer& buffer : buffers) std::memset(buffer.data, 0, frames * sizeof(float));
    bool isThere = false;
    const auto pieces = pieces_.read();
    for (const Piece& piece : *pieces) {
        const int64_t begin = std::max(from, piece.start), end = std::min(to, piece.end);
        if (begin >= end) continue;
        isThere = true;
        for (uint32_t i = 0; i < std::min(buffers.count, format_.channelsPerFrame); ++i)
            std::memcpy(buffers[i].samples() + (begin - from), piece.sound->channel(int(i)) + (begin - piece.start),
                        size_t(end - begin) * sizeof(float));
    }
    for (const AudioBuffer& buffer : buffers) cleanSamples(buffer.samples(), frames);
    return isThere;
}

} // namespace vela
