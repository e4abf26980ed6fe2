#pragma once

#include "app/core/audio/core/HYAudioLevels.h"

#include <atomic>
#include <optional>

namespace vela {

// Hands the latest levels from one measuring thread to those that show them. Nobody waits, and the writer never
// allocates.
class HYAudioLevelsQueue {
public:
    // Stereo records that are written together.
    explicit HYAudioLevelsQueue(size_t capacity);
    size_t capacity() const { return slots_[0].size(); }

    // The records to fill, until they are released. Empty while a write is in progress.
    std::span<HYAudioLevels> acquireWriteLevels();
    // False when there was nothing to release.
    bool releaseWriteLevels();

    // None before the first write, for an index beyond the capacity, and while another thread reads.
    std::optional<HYAudioLevels> audioLevelsWithIndex(size_t index) const;

private:
    std::array<std::vector<HYAudioLevels>, 10> slots_;
    std::atomic<int> latest_{-1};
    mutable std::atomic<int> reading_{-1};
    int writing_ = -1; // the writer's alone
};

} // namespace vela
