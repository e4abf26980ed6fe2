#include "libs/mediawriters/rtmp/RtmpRateControl.h"

namespace vela {

RtmpRateControl::RtmpRateControl(int64_t requestedRate, int64_t soundRate)
    : requestedRate_(std::max<int64_t>(requestedRate, 1000)), soundRate_(soundRate), rate_(requestedRate_) {}

int64_t RtmpRateControl::update(int64_t waitingBytes, int64_t sentBytes) {
    const double behind = double(waitingBytes) * 8 / double(requestedRate_ + soundRate_); // seconds
    if (behind > 1) {
        const int64_t carried = sentBytes * 8 * 4 / 5 - soundRate_;
        rate_ = std::clamp(carried, requestedRate_ / 10, requestedRate_);
    }
    calmSeconds_ = behind < 0.25 ? calmSeconds_ + 1 : 0;
    if (calmSeconds_ >= 10) {
        calmSeconds_ = 0;
        rate_ = std::min(requestedRate_, rate_ + requestedRate_ / 10);
    }
    state_ = std::exchange(hasDropped_, false) ? StreamState::FramesDropped
             : rate_ < requestedRate_          ? StreamState::RateAdjusted
                                               : StreamState::Normal;
    return rate_;
}

RtmpRateControl::Verdict RtmpRateControl::judge(bool isKeyFrame, int64_t waitingBytes) {
    // By the present rate: sound waits behind the pictures, and must not come late by more than this.
    const double behind = double(waitingBytes) * 8 / double(rate_ + soundRate_);
    const bool isFirst = !isDropping_ || isKeyFrame;
    isDropping_ = behind > 3 || (isDropping_ && !isKeyFrame);
    if (!isDropping_) return Verdict::Send;
    hasDropped_ = true;
    return isFirst ? Verdict::DropWithAllWaiting : Verdict::Drop;
}

} // namespace vela
