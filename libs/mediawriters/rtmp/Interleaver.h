#pragma once

#include "platform/frames/SampleBuffer.h"

#include <deque>
#include <vector>

namespace vela {

// Puts coded pictures and sound into one order of time. Each sample waits until the other track has come as far, but
// not for one that is more than a second behind: a stream goes on while its pictures or its sound stay away.
class Interleaver {
public:
    // Samples of each track come in decoding order. Answers those whose turn it is.
    std::vector<SampleBufferRef> add(const SampleBufferRef& coded);
    // Answers all that wait.
    std::vector<SampleBufferRef> finish();

private:
    std::vector<SampleBufferRef> takeUpTo(const MediaTime& time);

    std::deque<SampleBufferRef> waiting_; // by time
    MediaTime lastPicture_ = MediaTime::negativeInfinity(), lastSound_ = MediaTime::negativeInfinity();
};

} // namespace vela
