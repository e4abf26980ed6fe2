#include "app/core/audio/inputs/InputPlayout.h"

#include "app/core/audio/core/HYAudioDSP.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace vela {

namespace {

constexpr uint32_t Channels = 2, Fade = 512;
constexpr double StampTolerance = 0.03; // s that sound in time may be off before it leaps
constexpr double StampSlack = 0.001;    // s that are no reason to change the speed

} // namespace

InputPlayout::InputPlayout(size_t bufferBytes, uint32_t safetyOffset, Ref<HYAudioErrorReporter> reporter,
                           const QString& writerDescription)
    : buffer(bufferBytes),
      reporter_(std::move(reporter)),
      writer_(reporter_->registerWriterWithDescription(writerDescription)),
      safetyOffset_(safetyOffset),
      wait_(safetyOffset),
      leaving_(makeAudioBufferList(Channels, Fade)) {}

InputPlayout::~InputPlayout() {
    reporter_->unregisterWriter(writer_);
}

void InputPlayout::restart(uint32_t safetyOffset) {
    safetyOffset_ = safetyOffset;
    restartRequested_ = true;
}

AudioStatus InputPlayout::render(AudioUnit& varispeed, uint32_t& flags, const AudioTimeStamp& time, uint32_t frames,
                                 const AudioBufferList& buffers) {
    if (restartRequested_.exchange(false)) wait_ = safetyOffset_;
    playedAtRenderStart_ = played_.load();
    const AudioStatus status = follow(varispeed, time);
    if (wait_ && played_ > 0) takeUpWhatPiledUp();
    const bool isPlaying = !isPaused && !wait_ && (!stampRate || isDue(time, frames));
    const uint32_t done = isPlaying ? read(buffers, frames) : 0;
    const bool isSilent = !seam_.fill(buffers, done, frames);
    if (done == frames) return status;
    waitOrComplain(done, frames);
    if (isSilent) flags |= AudioOutputIsSilence;
    return status;
}

AudioStatus InputPlayout::follow(AudioUnit& varispeed, const AudioTimeStamp& time) {
    const double rate = stampRate ? paceOfStamps(time) : lateness_.speed();
    if (rate == rate_) return AudioOk;
    const AudioStatus status = varispeed.setParameter({AudioVarispeedRate}, float(rate));
    if (status) reporter_->report(writer_, AudioOperation::SetUnitParameter, status);
    rate_ = rate;
    return status;
}

// After a producer was held up, all that it kept may come at once. Then the reserve is there, and the rest is too late.
void InputPlayout::takeUpWhatPiledUp() {
    AudioBlockBuffer::Block block;
    if (!buffer.peek(block)) return;
    const uint32_t stored = buffer.storedFrames(), wanted = lateness_.reserve(safetyOffset_) + block.frames;
    if (stored < wanted) return;
    wait_ = 0;
    played_ += buffer.read(nullptr, stored - wanted);
}

uint32_t InputPlayout::read(const AudioBufferList& buffers, uint32_t frames) {
    const uint32_t late = std::exchange(late_, 0), fading = buffer.read(leaving_.get(), std::min({late, frames, Fade}));
    if (late) {
        played_ += fading + buffer.read(nullptr, late - fading);
        reporter_->report(writer_, AudioOperation::DropFrames, 0, late, 2);
    }
    const uint32_t done = buffer.read(&buffers, frames);
    HYAudioDSP_CrossFade(*leaving_, buffers, std::min(fading, done));
    played_ += done;
    if (safetyOffset_) late_ = lateness_.afterRead(buffer.storedFrames(), frames, safetyOffset_);
    return done;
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
        played_ += dropped;
        seam_.jump();
    }
    return true;
}

// A producer that gave nothing for a whole buffer has used up its reserve. It gets it back before it is heard again:
// one gap instead of many.
void InputPlayout::waitOrComplain(uint32_t done, uint32_t frames) {
    if (wait_) {
        if (buffer.storedFrames()) wait_ -= std::min(wait_, frames);
        reporter_->report(writer_, AudioOperation::WaitForSafetyOffset, 0, -int64_t(wait_), 3);
    } else if (stampRate) {
        if (std::exchange(isInTime_, false)) reporter_->report(writer_, AudioOperation::NoInput, 0, {}, 1);
    } else if (played_ > 0) {
        reporter_->report(writer_, AudioOperation::NoInput, 0, {}, isPaused ? 3 : 1);
        if (done || isPaused) return;
        lateness_.ranDry();
        wait_ = lateness_.reserve(safetyOffset_);
    }
}

} // namespace vela
