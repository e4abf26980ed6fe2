#include "app/core/audio/devices/MixPlayout.h"

#include "app/core/audio/core/HYAudioDSP.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace vela {

namespace {

constexpr uint32_t Fade = 512; // frames

void silence(const AudioBufferList& buffers, uint32_t first, uint32_t frames) {
    for (uint32_t i = first; i < buffers.count; ++i) std::memset(buffers[i].data, 0, frames * sizeof(float));
}

} // namespace

MixPlayout::MixPlayout(std::vector<Ring> mixes, std::shared_ptr<const MixClock> clock, double sampleRate,
                       uint32_t deviceBufferFrames, uint32_t channels, const QString& deviceName)
    : mixes_(std::make_unique<std::vector<Ring>>(std::move(mixes))),
      clock_(std::move(clock)),
      sampleRate_(sampleRate),
      deviceFrames_(deviceBufferFrames),
      reserve_(deviceBufferFrames + clock_->bufferFrameSize),
      reporter_(make<HYAudioErrorReporter>()),
      writer_(reporter_->registerWriterWithDescription("OutputDeviceProc-" + QString(deviceName).replace(' ', '-'))),
      leaving_(makeAudioBufferList(channels, Fade)) {}

MixPlayout::~MixPlayout() {
    reporter_->cleanup();
}

void MixPlayout::setMixes(std::vector<Ring> mixes) {
    mixes_.publish(std::make_unique<std::vector<Ring>>(std::move(mixes)));
}

bool MixPlayout::isReady() const {
    constexpr uint32_t ahead = 8; // frames that the resampler may want beyond
    const bool isPlaying = engineStart_ && engineStart_ == clock_->firstHostTime && !isWaiting_;
    return !isPlaying || clock_->sampleTime + clock_->bufferFrameSize >= next_ + deviceFrames_ + ahead;
}

AudioStatus MixPlayout::render(uint32_t& flags, const AudioTimeStamp& time, uint32_t frames,
                               const AudioBufferList& buffers) {
    const bool isThere = isDue(frames) && read(time, frames, buffers);
    if (!seam_.fill(buffers, isThere ? frames : 0, frames)) flags |= AudioOutputIsSilence;
    return AudioOk;
}

// Whether the engine has come far enough. When not, the place is kept until the reserve is there again: one gap instead
// of many. When the engine stops, what it has stored is played to its end.
bool MixPlayout::isDue(uint32_t frames) {
    const uint64_t start = clock_->firstHostTime;
    const int64_t end = clock_->sampleTime + clock_->bufferFrameSize;
    if (start && start != engineStart_) {
        engineStart_ = start;
        next_ = end - reserve_ - frames;
        lateness_.forget();
        seam_.jump();
    }
    const int64_t left = end - next_ - frames;
    const bool wasWaiting = std::exchange(isWaiting_, left < (isWaiting_ ? lateness_.reserve(reserve_) : 0));
    if (isWaiting_ && !wasWaiting) lateness_.ranDry();
    return engineStart_ && !isWaiting_;
}

// What is left out fades into what is played instead.
bool MixPlayout::read(const AudioTimeStamp& time, uint32_t frames, const AudioBufferList& buffers) {
    // The engine renders a buffer when it begins, and may be late with it by half of one.
    const int64_t behind = framesBetween(engineStart_, time.hostTime, sampleRate_) - next_;
    const uint32_t late = lateness_.follow(behind, frames, reserve_ + clock_->bufferFrameSize / 2);
    const uint32_t fading = std::min({late, frames, Fade});
    const bool fades = fading && fetch(fading, *leaving_);
    if (late) reporter_->report(writer_, AudioOperation::ResyncOutput, 0, late, 2);
    next_ += late;
    const bool isThere = fetch(frames, buffers);
    if (fades && isThere) HYAudioDSP_CrossFade(*leaving_, buffers, fading);
    next_ += frames;
    return isThere;
}

// False when there is nothing to hear.
bool MixPlayout::fetch(uint32_t frames, const AudioBufferList& buffers) {
    uint32_t used = 0;
    bool isThere = false;
    const auto mixes = mixes_.read();
    for (const auto& mix : *mixes) {
        const auto channels = uint32_t(mix ? mix->numberChannels : 1);
        if (used + channels > buffers.count) {
            reporter_->report(writer_, AudioOperation::TooManyInputChannels, 0, int64_t(mixes->size()));
            break;
        }
        const AudioBufferList part{channels, buffers.buffers + used};
        used += channels;
        const int32_t failure = HYAudioRingBufferFetch(mix.get(), &part, frames, next_);
        isThere = isThere || !failure;
        if (!failure) continue;
        silence(part, 0, frames);
        if (mix) reporter_->report(writer_, AudioOperation::FetchFrames, failure, frames, 3); // it has ended, or begins
    }
    silence(buffers, used, frames);
    return isThere;
}

} // namespace vela
