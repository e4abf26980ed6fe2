#include "libs/mediawriters/rtmp/Interleaver.h"

#include <algorithm>

namespace vela {

namespace {

const MediaTime longestWait(1, 1);

bool isBefore(const MediaTime& time, const SampleBufferRef& sample) {
    return time < sample->timing.decodeTime;
}

} // namespace

std::vector<SampleBufferRef> Interleaver::add(const SampleBufferRef& coded) {
    const MediaTime time = coded->timing.decodeTime;
    (coded->mediaType() == MediaType::Video ? lastPicture_ : lastSound_) = time;
    waiting_.insert(std::upper_bound(waiting_.begin(), waiting_.end(), time, isBefore), coded);
    const auto [behind, ahead] = std::minmax(lastPicture_, lastSound_);
    return takeUpTo(std::max(behind, ahead - longestWait));
}

std::vector<SampleBufferRef> Interleaver::finish() {
    return takeUpTo(MediaTime::positiveInfinity());
}

std::vector<SampleBufferRef> Interleaver::takeUpTo(const MediaTime& time) {
    const auto end = std::upper_bound(waiting_.begin(), waiting_.end(), time, isBefore);
    std::vector<SampleBufferRef> due(waiting_.begin(), end);
    waiting_.erase(waiting_.begin(), end);
    return due;
}

} // namespace vela
