#include "libs/mediawriters/rtmp/RtmpRateControl.h"

namespace vela {

namespace {

// In seconds. A rate that is a little too high shows after some of them.
constexpr int calmBeforeRise = 2, calmBetweenSteps = 4, longestPatience = 30;

} // namespace

RtmpRateControl::RtmpRateControl(int64_t requestedRate, int64_t soundRate)
    : requestedRate_(std::max<int64_t>(requestedRate, 1000)), soundRate_(soundRate), rate_(requestedRate_) {}

double RtmpRateControl::secondsIn(int64_t bytes) const {
    return double(bytes) * 8 / double(rate_ + soundRate_);
}

// A tenth is left for what has to be made up for.
int64_t RtmpRateControl::rateFitting(int64_t carried) const {
    return std::clamp(carried * 9 / 10 - soundRate_, requestedRate_ / 10, requestedRate_);
}

int64_t RtmpRateControl::update(int64_t waitingBytes, int64_t sentBytes, double usableShare) {
    const int64_t carried = sentBytes * 8;
    const int64_t carriedBefore = std::exchange(lastCarried_, carried);
    const double behind = secondsIn(waitingBytes);
    const bool isPause = carried < requestedRate_ / 50, isAfterPause = jam_.hasPaused;
    if (behind < 0.5)
        jam_ = {};
    else if (isPause && !jam_.hasPaused)
        jam_ = {.hasPaused = true};
    else if (!isPause || jam_.seconds > 0)
        jam_ = {jam_.hasPaused, jam_.seconds + 1, jam_.carried + carried};
    // One second alone tells nothing: that in which a pause begins or ends looks like a slow network, and an uneven one
    // has good ones, too.
    if (jam_.seconds >= 2)
        lower(rateFitting(std::max(jam_.carried / jam_.seconds, (carried + carriedBefore) / 2)));
    else if (!isPause && !isAfterPause)
        rate_ = std::max(rate_, rateFitting(std::min(carried, carriedBefore)));

    // More is tried once the present rate has got through. The encoder takes its time to make use of a new one, and the
    // seconds between two key frames have less.
    const int64_t usable = int64_t(double(rate_) * usableShare) + soundRate_;
    const bool isUsed = std::max(carried, (carried + carriedBefore) / 2) > usable * 9 / 10;
    calmSeconds_ = behind < 0.25 ? calmSeconds_ + isUsed : 0;
    if (calmSeconds_ >= (isTrying_ ? calmBetweenSteps : limit_ > 0 ? patience_ : calmBeforeRise)) raise();
    state_ = std::exchange(hasDropped_, false) ? StreamState::FramesDropped
             : rate_ < requestedRate_          ? StreamState::RateAdjusted
                                               : StreamState::Normal;
    return rate_;
}

void RtmpRateControl::lower(int64_t rate) {
    if (rate >= rate_) return;
    patience_ = std::exchange(isTrying_, false) ? std::min(patience_ * 2, longestPatience) : calmBeforeRise;
    limit_ = rate * 10 / 9;
    rate_ = rate;
}

void RtmpRateControl::raise() {
    calmSeconds_ = 0;
    if (rate_ > limit_ * 6 / 5) limit_ = 0; // a line is not even, so a little more tells nothing
    isTrying_ = limit_ > 0;
    rate_ = std::min(requestedRate_, isTrying_ ? rate_ * 11 / 10 : rate_ * 3 / 2);
}

RtmpRateControl::Verdict RtmpRateControl::judge(bool isKeyFrame, int64_t waitingBytes) {
    // Sound waits behind the pictures, and must not come late by more than this.
    const bool isLate = secondsIn(waitingBytes) > 3;
    const bool isFirst = !isDropping_ || isKeyFrame;
    isDropping_ = isLate || (isDropping_ && !isKeyFrame);
    if (!isDropping_) return Verdict::Send;
    hasDropped_ = true;
    return isFirst ? Verdict::DropWithAllWaiting : Verdict::Drop;
}

} // namespace vela
