#include "app/core/audio/devices/MixPlayout.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace vela {

namespace {

constexpr double LongestDistance = 0.25; // s

void silence(const AudioBufferList& buffers, uint32_t first, uint32_t frames) {
    for (uint32_t i = first; i < buffers.count; ++i) std::memset(buffers[i].data, 0, frames * sizeof(float));
}

} // namespace

MixPlayout::MixPlayout(std::vector<Ring> mixes, std::shared_ptr<const MixClock> clock, uint32_t deviceBufferFrames,
                       double sampleRate, const QString& deviceName)
    : mixes_(std::make_unique<std::vector<Ring>>(std::move(mixes))),
      clock_(std::move(clock)),
      longestDistance_(int64_t(LongestDistance * sampleRate)),
      reporter_(make<HYAudioErrorReporter>()),
      writer_(reporter_->registerWriterWithDescription("OutputDeviceProc-" + QString(deviceName).replace(' ', '-'))),
      distance_(int64_t(deviceBufferFrames) + clock_->bufferFrameSize) {}

MixPlayout::~MixPlayout() {
    reporter_->cleanup();
}

void MixPlayout::setMixes(std::vector<Ring> mixes) {
    mixes_.publish(std::make_unique<std::vector<Ring>>(std::move(mixes)));
}

AudioStatus MixPlayout::render(uint32_t& flags, const AudioTimeStamp& time, uint32_t frames,
                               const AudioBufferList& buffers) {
    if (time.sampleTime >= nextSampleTime_ + 1) { // the device left something out
        if (isSynchronized_)
            reporter_->report(writer_, AudioOperation::ResyncOutput, 0, int64_t(time.sampleTime - nextSampleTime_), 2);
        isSynchronized_ = false;
    }
    nextSampleTime_ = time.sampleTime + frames;
    // When the engine stops, what it has stored is played to its end.
    const uint64_t start = clock_->firstHostTime;
    if (resyncRequested_.exchange(false) || (start && start != engineStart_)) isSynchronized_ = false;
    if (start && !isSynchronized_) synchronize(frames);
    engineStart_ = start ? start : engineStart_;

    const bool isThere = isSynchronized_ && fetchSampleTime_ >= 0 && fetch(frames, buffers);
    if (!seam_.fill(buffers, isThere ? frames : 0, frames)) flags |= AudioOutputIsSilence;
    fetchSampleTime_ += frames;
    return AudioOk;
}

void MixPlayout::synchronize(uint32_t frames) {
    fetchSampleTime_ = clock_->sampleTime + clock_->bufferFrameSize - distance_ - frames;
    isSynchronized_ = true;
    seam_.jump();
    ++resyncs_;
}

// False when there is nothing to hear.
bool MixPlayout::fetch(uint32_t frames, const AudioBufferList& buffers) {
    uint32_t used = 0, fetched = 0;
    int32_t failure = 0;
    const auto mixes = mixes_.read();
    for (const auto& mix : *mixes) {
        const auto channels = uint32_t(mix->numberChannels);
        if (used + channels > buffers.count) {
            reporter_->report(writer_, AudioOperation::TooManyInputChannels, 0, int64_t(mixes->size()));
            break;
        }
        const AudioBufferList part{channels, buffers.buffers + used};
        used += channels;
        const int32_t result = HYAudioRingBufferFetch(mix.get(), &part, frames, fetchSampleTime_);
        if (!result) {
            ++fetched;
            continue;
        }
        failure = result;
        silence(part, 0, frames);
        reporter_->report(writer_, AudioOperation::FetchFrames, result, frames, 3);
    }
    silence(buffers, used, frames);
    // A single mix may have ended, or just begun. When all are missing, this is not the right time.
    if (failure && !fetched) {
        isSynchronized_ = false;
        if (failure == HYAudioRingBufferSlightlyAhead && clock_->firstHostTime)
            distance_ = std::min(distance_ + clock_->bufferFrameSize, longestDistance_);
    }
    return fetched > 0;
}

} // namespace vela
