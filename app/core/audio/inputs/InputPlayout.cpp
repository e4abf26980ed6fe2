#include "app/core/audio/inputs/InputPlayout.h"

#include "platform/threads/HostClock.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace vela {

namespace {

constexpr uint32_t PaceSlice = 48000;   // frames over which the least reserve is taken, and …
constexpr int PaceSlices = 8;           // … how many of them are compared
constexpr double PaceCorrection = 1e-3; // too little to be heard
constexpr double StampTolerance = 0.03; // s that sound in time may be off before it leaps
constexpr double StampSlack = 0.001;    // s that are no reason to change the speed

} // namespace

InputPlayout::InputPlayout(size_t bufferBytes, uint32_t safetyOffset, Ref<HYAudioErrorReporter> reporter,
                           const QString& writerDescription)
    : buffer(bufferBytes),
      reporter_(std::move(reporter)),
      writer_(reporter_->registerWriterWithDescription(writerDescription)),
      safetyOffset_(safetyOffset),
      frameCounter_(-int64_t(safetyOffset)),
      frameCounterAtRenderStart_(-int64_t(safetyOffset)) {}

InputPlayout::~InputPlayout() {
    reporter_->unregisterWriter(writer_);
}

bool InputPlayout::store(const AudioBufferList& list, uint32_t frames, const AudioTimeStamp& time) {
    const bool fits = buffer.write(list, frames, time);
    if (!fits) lastBreak_ = hostSeconds();
    return fits;
}

void InputPlayout::restart(uint32_t safetyOffset) {
    safetyOffset_ = safetyOffset;
    restartRequested_ = true;
}

AudioStatus InputPlayout::render(AudioUnit& varispeed, uint32_t& flags, const AudioTimeStamp& time, uint32_t frames,
                                 const AudioBufferList& buffers) {
    if (restartRequested_.exchange(false)) frameCounter_ = -int64_t(safetyOffset_);
    frameCounterAtRenderStart_ = frameCounter_.load();
    const double gap = nextExpectedSampleTime_ ? time.sampleTime - *nextExpectedSampleTime_ : 0;
    nextExpectedSampleTime_ = time.sampleTime + frames;
    const AudioStatus status = follow(varispeed, time, frames);

    uint32_t done = 0;
    if (!isPaused && frameCounter_ >= 0) {
        if (gap > 0 && !stampRate) catchUp(gap, frames);
        if (!stampRate || isDue(time, frames)) done = buffer.read(&buffers, frames);
        frameCounter_ += done;
    }
    const bool isSilent = !seam_.fill(buffers, done, frames);
    if (done == frames) return status;
    waitOrComplain(done, frames);
    if (isSilent) flags |= AudioOutputIsSilence;
    return status;
}

AudioStatus InputPlayout::follow(AudioUnit& varispeed, const AudioTimeStamp& time, uint32_t frames) {
    const double rate = clock             ? clock->rateScalar()
                        : stampRate       ? paceOfStamps(time)
                        : followsProducer ? paceOfProducer(frames)
                                          : 1;
    if (rate == rate_) return AudioOk;
    const AudioStatus status = varispeed.setParameter({AudioVarispeedRate}, float(rate));
    if (status) reporter_->report(writer_, AudioOperation::SetUnitParameter, status);
    rate_ = rate;
    return status;
}

// Single buffers come early and late, and now and then a producer is held up. Only when its reserve is small in every
// slice, or large in every slice, it runs slower or faster than the mixer.
double InputPlayout::paceOfProducer(uint32_t frames) {
    if (isPaused || frameCounter_ <= 0) return rate_;
    leastStored_ = std::min(leastStored_, buffer.storedFrames());
    watchedFrames_ += frames;
    if (watchedFrames_ < PaceSlice) return rate_;
    const uint32_t least = std::exchange(leastStored_, UINT32_MAX), wanted = safetyOffset_;
    watchedFrames_ = 0;
    slowSlices_ = least < frames + wanted / 8 ? slowSlices_ + 1 : 0;
    fastSlices_ = least > frames + wanted * 2 ? fastSlices_ + 1 : 0;
    if (slowSlices_ >= PaceSlices) return 1 - PaceCorrection;
    if (fastSlices_ >= PaceSlices) return 1 + PaceCorrection;
    const bool isDone = rate_ < 1 ? least >= frames + wanted / 2 : least <= frames + wanted;
    return isDone ? 1 : rate_;
}

// Seconds until the oldest sound is due; none when there is none.
double InputPlayout::earliness(const AudioTimeStamp& time) {
    AudioBlockBuffer::Block block;
    return buffer.peek(block) ? block.time.sampleTime / stampRate - double(time.hostTime) / 1e9 : NAN;
}

// The stamps move when the producer's clock drifts, or when it changes its delay.
double InputPlayout::paceOfStamps(const AudioTimeStamp& time) {
    constexpr double greatest = 0.004, correction = 0.5; // of the speed, for each second that it is off
    const double early = isInTime_ ? earliness(time) : 0;
    if (!(std::abs(early) > (rate_ == 1 ? StampSlack : StampSlack / 10))) return 1;
    return 1 - std::clamp(early * correction, -greatest, greatest);
}

// Sound that is in time goes on, a little early or late. Else it begins with the buffer nearest to its time.
bool InputPlayout::isDue(const AudioTimeStamp& time, uint32_t frames) {
    const double nearest = frames / stampRate / 2;
    for (double early; !std::isnan(early = earliness(time));) {
        if (std::abs(early) <= (isInTime_ ? StampTolerance : nearest)) return isInTime_ = true;
        if (early > 0) return false;
        isInTime_ = false;
        AudioBlockBuffer::Block block;
        buffer.peek(block);
        const auto dropped = std::min(block.frames, uint32_t(std::ceil(-early * stampRate)));
        buffer.consume(dropped);
        frameCounter_ += dropped;
        seam_.jump();
    }
    return true;
}

// The mixer skipped some time. What the producer has stored beyond the safety offset meanwhile is too late.
void InputPlayout::catchUp(double gap, uint32_t frames) {
    const int64_t excess = int64_t(buffer.storedFrames()) - safetyOffset_ - frames;
    if (excess <= 0) return;
    const uint32_t dropped = buffer.read(nullptr, uint32_t(std::min(double(excess), gap)));
    frameCounter_ += dropped;
    reporter_->report(writer_, AudioOperation::DropFrames, 0, dropped, 2);
}

// A producer that gave nothing for a whole buffer has used up its reserve. It gets it back before it is heard again:
// one gap instead of many.
void InputPlayout::waitOrComplain(uint32_t done, uint32_t frames) {
    if (frameCounter_ < 0) {
        if (buffer.storedFrames()) frameCounter_ = std::min<int64_t>(frameCounter_ + frames, 0);
        reporter_->report(writer_, AudioOperation::WaitForSafetyOffset, 0, frameCounter_, 3);
    } else if (stampRate) {
        if (std::exchange(isInTime_, false)) reporter_->report(writer_, AudioOperation::NoInput, 0, {}, 1);
    } else if (frameCounter_ > 0) {
        reporter_->report(writer_, AudioOperation::NoInput, 0, {}, isPaused ? 3 : 1);
        if (!isPaused) lastBreak_ = hostSeconds();
        if (!done && !isPaused && safetyOffset_) frameCounter_ = -int64_t(safetyOffset_);
    }
}

} // namespace vela
