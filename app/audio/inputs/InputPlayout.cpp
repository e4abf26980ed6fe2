#include "audio/inputs/InputPlayout.h"

#include <algorithm>
#include <cstring>

namespace vela {

namespace {

constexpr uint32_t PaceWindow = 48000 * 2; // frames over which a producer's reserve is judged
constexpr double PaceCorrection = 1e-3;    // too little to be heard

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
    const AudioStatus status = follow(varispeed, frames);

    uint32_t done = 0;
    if (!isPaused && frameCounter_ >= 0) {
        if (gap > 0) catchUp(gap, frames);
        done = buffer.read(&buffers, frames);
        frameCounter_ += done;
    }
    if (done == frames) return status;
    reportSilence(frames);
    for (const auto& one : buffers) std::memset(one.samples() + done, 0, (frames - done) * sizeof(float));
    if (!done) flags |= AudioOutputIsSilence;
    return status;
}

AudioStatus InputPlayout::follow(AudioUnit& varispeed, uint32_t frames) {
    const double rate = clock ? clock->rateScalar() : followsProducer ? paceOfProducer(frames) : 1;
    if (rate == rate_) return AudioOk;
    const AudioStatus status = varispeed.setParameter({AudioVarispeedRate}, float(rate));
    if (status) reporter_->report(writer_, AudioOperation::SetUnitParameter, status);
    rate_ = rate;
    return status;
}

// The smallest reserve of a while tells whether the producer falls behind or runs ahead: single buffers come early and
// late.
double InputPlayout::paceOfProducer(uint32_t frames) {
    if (isPaused || frameCounter_ <= 0) return rate_;
    leastStored_ = std::min(leastStored_, buffer.storedFrames());
    watchedFrames_ += frames;
    if (watchedFrames_ < PaceWindow) return rate_;
    const uint32_t least = leastStored_, wanted = safetyOffset_;
    leastStored_ = UINT32_MAX;
    watchedFrames_ = 0;
    if (least < frames + wanted / 8) return 1 - PaceCorrection;
    if (least > 2 * wanted + frames) return 1 + PaceCorrection;
    const bool isDone = rate_ < 1 ? least >= frames + wanted / 2 : least <= wanted + frames;
    return isDone ? 1 : rate_;
}

// The mixer skipped some time. What the producer has stored beyond the safety offset meanwhile is too late.
void InputPlayout::catchUp(double gap, uint32_t frames) {
    const int64_t excess = int64_t(buffer.storedFrames()) - safetyOffset_ - frames;
    if (excess <= 0) return;
    const uint32_t dropped = buffer.read(nullptr, uint32_t(std::min(double(excess), gap)));
    frameCounter_ += dropped;
    reporter_->report(writer_, AudioOperation::DropFrames, 0, dropped, 2);
}

void InputPlayout::reportSilence(uint32_t frames) {
    if (frameCounter_ < 0) {
        frameCounter_ = std::min<int64_t>(frameCounter_ + frames, 0);
        reporter_->report(writer_, AudioOperation::WaitForSafetyOffset, 0, frameCounter_, 3);
    } else if (frameCounter_ > 0) {
        reporter_->report(writer_, AudioOperation::NoInput, 0, {}, isPaused ? 3 : 1);
    }
}

} // namespace vela
