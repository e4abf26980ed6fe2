#pragma once

#include "platform/audio/AudioBufferList.h"
#include "platform/frames/AudioFormat.h"

#include <memory>
#include <vector>

namespace vela {

// Turns linear PCM of one layout into another of the same rate: interleaved or planar, integers of 8 to 32 bits or
// floats, either byte order. As many frames come out as go in. What comes out is free of NaN, and integers are clipped.
class AudioConverter {
public:
    // Null when either format is not linear PCM that can be read.
    static std::unique_ptr<AudioConverter> create(const AudioStreamDescription& from, const AudioStreamDescription& to);

    // Entry j names the input channel for output channel j; one that the input lacks, or -1, is silence. Without a map
    // each channel goes to its own, and a single one to all.
    void setChannelMap(std::vector<int> map) { map_ = std::move(map); }
    const std::vector<int>& channelMap() const { return map_; }

    // AudioBadArgument when a list does not have the buffers that its format asks for, or they are too small. Sets the
    // sizes of the output buffers. Neither locks nor allocates.
    AudioStatus convert(const AudioBufferList& input, const AudioBufferList& output, uint32_t frames) const;

    const AudioStreamDescription& inputFormat() const { return from_; }
    const AudioStreamDescription& outputFormat() const { return to_; }

private:
    AudioConverter(const AudioStreamDescription& from, const AudioStreamDescription& to) : from_(from), to_(to) {}
    AudioStreamDescription from_, to_;
    std::vector<int> map_;
};

} // namespace vela
