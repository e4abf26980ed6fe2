#include "app/core/audio/core/HYAudioGuardedHashTable.h"

namespace vela {

HYAudioGuardedHashTable::HYAudioGuardedHashTable(size_t capacity, size_t dimensions)
    : keys_(capacity), values_(capacity * dimensions) {}

bool HYAudioGuardedHashTable::insertValue(void* value, size_t key, size_t dimension) {
    if (key >= capacity() || isGuarded(key)) return false;
    values_[dimension * capacity() + key] = value;
    return true;
}

void* HYAudioGuardedHashTable::hashTableValueForKey(size_t key, size_t dimension) const {
    return key < capacity() ? values_[dimension * capacity() + key].load() : nullptr;
}

void* HYAudioGuardedHashTable::valueForKey(size_t key, size_t dimension) const {
    return key < capacity() && isGuarded(key) ? hashTableValueForKey(key, dimension) : nullptr;
}

} // namespace vela
