#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

namespace vela {

// Hands values to a rendering thread without locks. The control side fills a key and guards it; from then on the key
// belongs to the rendering side, until that lets go. To have a key back early the control side requests its clean-up,
// waits until it is no longer guarded, clears the values and revokes the request.
//
// The table does not own the values: who inserts one keeps it alive until it is overwritten. Keys are below the
// capacity and dimensions below their number. Only tests call this.
class HYAudioGuardedHashTable {
public:
    HYAudioGuardedHashTable(size_t capacity, size_t dimensions);
    size_t capacity() const { return keys_.size(); }

    // The control side. A guarded key takes nothing: false.
    bool insertValue(void* value, size_t key, size_t dimension);
    void* hashTableValueForKey(size_t key, size_t dimension) const; // whether guarded or not
    void guard(size_t key) { keys_[key].guarded = true; }
    void requestCleanup(size_t key) { keys_[key].cleanupRequested = true; }
    void revokeCleanup(size_t key) { keys_[key].cleanupRequested = false; }

    // The rendering side. Null unless the key is guarded.
    void* valueForKey(size_t key, size_t dimension) const;
    void unguardValuesForKey(size_t key) { keys_[key].guarded = false; }

    // From either side.
    bool isGuarded(size_t key) const { return keys_[key].guarded; }
    bool wasCleanupRequested(size_t key) const { return keys_[key].cleanupRequested; }

private:
    struct Key {
        std::atomic<bool> guarded{false}, cleanupRequested{false};
    };
    std::vector<Key> keys_;
    std::vector<std::atomic<void*>> values_; // dimension after dimension
};

} // namespace vela
