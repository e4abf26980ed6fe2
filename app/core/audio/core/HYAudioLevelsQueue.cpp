#include "app/core/audio/core/HYAudioLevelsQueue.h"

#include <utility>

namespace vela {

HYAudioLevelsQueue::HYAudioLevelsQueue(size_t capacity) {
    slots_.fill(std::vector<HYAudioLevels>(capacity, HYAudioLevels(2)));
}

std::span<HYAudioLevels> HYAudioLevelsQueue::acquireWriteLevels() {
    if (writing_ >= 0) return {};
    const int count = int(slots_.size());
    writing_ = (latest_.load() + 1) % count;
    if (writing_ == reading_.load()) writing_ = (writing_ + 1) % count;
    return slots_[size_t(writing_)];
}

bool HYAudioLevelsQueue::releaseWriteLevels() {
    if (writing_ < 0) return false;
    latest_.store(std::exchange(writing_, -1));
    return true;
}

std::optional<HYAudioLevels> HYAudioLevelsQueue::audioLevelsWithIndex(size_t index) const {
    if (index >= capacity()) return std::nullopt;
    int slot = latest_.load(), nobody = -1;
    if (slot < 0 || !reading_.compare_exchange_strong(nobody, slot)) return std::nullopt;
    // The writer comes back to a slot only after it has seen the mark, unless it moved on before.
    for (int now = latest_.load(); now != slot; now = latest_.load()) reading_.store(slot = now);
    auto levels = std::make_optional(slots_[size_t(slot)][index]);
    reading_.store(-1);
    return levels;
}

} // namespace vela
