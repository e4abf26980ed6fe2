#include "app/core/audio/inputs/InputPlayout.h"

#include "app/core/audio/core/HYAudioDSP.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace vela {

namespace {

constexpr uint32_t Fade = 512;
constexpr uint32_t Forgotten = 16;      // frames of the fullest store, with each render
constexpr double StampTolerance = 0.03; // s that sound in time may be off before it leaps
constexpr double StampSlack = 0.001;    // s that are no reason to change the speed

} // namespace

InputPlayout::InputPlayout(size_t bufferBytes, uint32_t safetyOffset, bool isStamped,
                           Ref<HYAudioErrorReporter> reporter, const QString& writerDescription, uint32_t channels)
    : buffer(bufferBytes),
      reporter_(std::move(reporter)),
      writer_(reporter_->registerWriterWithDescription(writerDescription)),
      isStamped_(isStamped),
      safetyOffset_(safetyOffset),
      wait_(safetyOffset),
      leaving_(makeAudioBufferList(channels, Fade)) {}

InputPlayout::~InputPlayout() {
    reporter_->unregisterWriter(writer_);
}

void InputPlayout::setSampleRate(double rate) {
    constexpr double usual = 48000;
    if (rate > usual) {
        safetyOffset_ = uint32_t(safetyOffset_ * rate / std::max(usual, sampleRate_.load()));
        waitChanged_ = true;
    }
    sampleRate_ = rate;
}

uint32_t InputPlayout::store(const SampleBuffer& sound, double sampleTime) {
    constexpr int mostFrames = 8192;
    const auto planar = sound.toPlanarFloat();
    const int channels = planar ? int(planar->format->audio.channelsPerFrame) : 0, frames = sound.sampleCount;
    if (!channels || frames < 1 || frames > mostFrames) {
        velaLog(LogAudio, 1,
                QStringLiteral("Incoming device buffers emtpy or too big: %1 (MAX:%2)").arg(frames).arg(mostFrames));
        return 0;
    }
    std::vector<AudioBuffer> buffers;
    for (int i = 0; i < int(leaving_->count); ++i)
        buffers.push_back({1, uint32_t(frames) * uint32_t(sizeof(float)),
                           const_cast<float*>(planar->channel(std::min(i, channels - 1)))}); // only read
    AudioTimeStamp time;
    time.sampleTime = sampleTime;
    time.hostTime = hostTime();
    time.flags = AudioTimeStamp::SampleTimeValid | AudioTimeStamp::HostTimeValid;
    if (buffer.write({uint32_t(buffers.size()), buffers.data()}, uint32_t(frames), time)) return uint32_t(frames);
    velaLog(LogAudio, 1, QStringLiteral("ERROR %1 while storing data into ring buffer").arg(int(AudioNoMemory)));
    return 0;
}

AudioStatus InputPlayout::render(AudioUnit& varispeed, uint32_t& flags, const AudioTimeStamp& time, uint32_t frames,
                                 const AudioBufferList& buffers) {
    if (waitChanged_.exchange(false)) wait_ = safetyOffset_;
    playedAtRenderStart_ = played_.load();
    const AudioStatus status = follow(varispeed, time);
    if (wait_ && played_ > 0) takeUpWhatPiledUp();
    const bool isPlaying = !isPaused && !wait_ && (!isStamped_ || isDue(time, frames));
    const uint32_t done = isPlaying ? read(time, buffers, frames) : 0;
    const bool isSilent = !seam_.fill(buffers, done, frames);
    if (done == frames) return status;
    waitOrComplain(frames);
    if (isSilent) flags |= AudioOutputIsSilence;
    return status;
}

AudioStatus InputPlayout::follow(AudioUnit& varispeed, const AudioTimeStamp& time) {
    const double rate = isStamped_ ? paceOfStamps(time) : lateness_.speed();
    if (rate == rate_) return AudioOk;
    const AudioStatus status = varispeed.setParameter({AudioVarispeedRate}, float(rate));
    if (status) reporter_->report(writer_, AudioOperation::SetUnitParameter, status);
    rate_ = rate;
    return status;
}

// After a producer was held up, all that it kept may come at once. Then the reserve is there, and the rest is too late.
void InputPlayout::takeUpWhatPiledUp() {
    const uint32_t stored = buffer.storedFrames();
    if (stored < fullest_) return;
    wait_ = 0;
    played_ += buffer.read(nullptr, stored - fullest_);
}

uint32_t InputPlayout::read(const AudioTimeStamp& time, const AudioBufferList& buffers, uint32_t frames) {
    const uint32_t late = safetyOffset_ ? framesToLeaveOut(time, frames) : 0;
    const uint32_t fading = buffer.read(leaving_.get(), std::min({late, frames, Fade}));
    played_ += fading + buffer.read(nullptr, late - fading);
    fullest_ = std::max(fullest_, buffer.storedFrames() + Forgotten) - Forgotten;
    const uint32_t done = buffer.read(&buffers, frames);
    HYAudioDSP_CrossFade(*leaving_, buffers, std::min(fading, done));
    played_ += done;
    return done;
}

// What comes first after a wait is in time at once: the wait ended some time between two renders.
uint32_t InputPlayout::framesToLeaveOut(const AudioTimeStamp& time, uint32_t frames) {
    const int64_t behind = framesSinceItCame(time);
    if (std::exchange(hasWaited_, false))
        return uint32_t(std::max<int64_t>(behind - lateness_.reserve(safetyOffset_), 0));
    const uint32_t late = lateness_.follow(behind, frames, safetyOffset_);
    if (late) reporter_->report(writer_, AudioOperation::DropFrames, 0, late, 2);
    return late;
}

// For how long the oldest sound has been there. What follows in its block came with it, but is heard later.
int64_t InputPlayout::framesSinceItCame(const AudioTimeStamp& time) {
    AudioBlockBuffer::Block block;
    if (!buffer.peek(block)) return 0;
    return framesBetween(block.time.hostTime, time.hostTime, sampleRate_) - (block.stride - block.frames);
}

// Seconds until the oldest sound is due; none when there is none.
double InputPlayout::earliness(const AudioTimeStamp& time) {
    AudioBlockBuffer::Block block;
    return buffer.peek(block) ? block.time.sampleTime / sampleRate_ - double(time.hostTime) / 1e9 : NAN;
}

// The stamps move when the producer's clock drifts, or when it changes its delay.
double InputPlayout::paceOfStamps(const AudioTimeStamp& time) {
    // The speed changes by a half for each second that the sound is off, but by 0.4 % at the most.
    constexpr double greatest = 0.004, correction = 0.5;
    const double early = isInTime_ ? earliness(time) : 0;
    if (!(std::abs(early) > (rate_ == 1 ? StampSlack : StampSlack / 10))) return 1;
    return 1 - std::clamp(early * correction, -greatest, greatest);
}

// Sound that is in time goes on, a little early or late. Else it begins with the buffer nearest to its time.
bool InputPlayout::isDue(const AudioTimeStamp& time, uint32_t frames) {
    const double nearest = frames / sampleRate_ / 2;
    for (double early; !std::isnan(early = earliness(time));) {
        if (std::abs(early) <= (isInTime_ ? StampTolerance : nearest)) return isInTime_ = true;
        if (early > 0) return false;
        isInTime_ = false;
        AudioBlockBuffer::Block block;
        buffer.peek(block);
        const auto dropped = std::min(block.frames, uint32_t(std::ceil(-early * sampleRate_)));
        buffer.consume(dropped);
        played_ += dropped;
        seam_.jump();
    }
    return true;
}

// A producer that ran dry gets its reserve back before it is heard again: one gap instead of many.
void InputPlayout::waitOrComplain(uint32_t frames) {
    if (wait_) {
        if (buffer.storedFrames()) wait_ -= std::min(wait_, frames);
        reporter_->report(writer_, AudioOperation::WaitForSafetyOffset, 0, -int64_t(wait_), 3);
    } else if (isStamped_) {
        if (std::exchange(isInTime_, false)) reporter_->report(writer_, AudioOperation::NoInput, 0, {}, 1);
    } else if (played_ > 0) {
        reporter_->report(writer_, AudioOperation::NoInput, 0, {}, isPaused ? 3 : 1);
        if (isPaused) return;
        // Never less than the reserve, which one that begins haltingly has not had yet.
        const uint32_t reserve = lateness_.reserve(safetyOffset_), beyond = fullest_ - std::min(fullest_, reserve);
        lateness_.ranDry();
        wait_ = lateness_.reserve(safetyOffset_);
        fullest_ = wait_ + beyond;
        hasWaited_ = true;
    }
}

} // namespace vela
