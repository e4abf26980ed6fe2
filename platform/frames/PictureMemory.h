#pragma once

#include "platform/threads/HostClock.h"

#include <cstddef>
#include <memory>
#include <mutex>
#include <vector>

namespace vela {

// Memory for one picture, aligned to 64 bytes; in a file that other processes can map when it has a descriptor.
struct MemoryBlock {
    uint8_t* data = nullptr;
    size_t size = 0;
    int descriptor = -1;

    // Without data when there is none to be had.
    static MemoryBlock allocate(size_t size, bool shared);
    void free();
};

// Keeps the memory of pictures that nobody holds any more, for the next ones. Fresh memory costs more than drawing into
// it: the system must first clear each page. Safe from any thread.
class MemoryShelf {
public:
    explicit MemoryShelf(bool shared = false);
    ~MemoryShelf();

    // For pictures of all kinds: gives blocks up to a quarter too large, and frees what lies idle for a second.
    static const std::shared_ptr<MemoryShelf>& common();

    MemoryBlock take(size_t size);
    void give(const MemoryBlock& block);
    // Frees blocks that have lain idle for the time, but keeps `minimum` alive.
    void flush(Clock::duration idle, int minimum);
    // Blocks lying here or in use.
    int alive() const;

private:
    struct Idle {
        MemoryBlock block;
        Clock::time_point since;
    };
    const bool shared_;
    mutable std::mutex mutex_;
    std::vector<Idle> idle_; // the longest idle first
    int alive_ = 0;
};

} // namespace vela
