#include "platform/frames/PictureMemory.h"

#include "platform/threads/InheritPriority.h"

#include <algorithm>
#include <sys/mman.h>
#include <unistd.h>

namespace vela {

MemoryBlock MemoryBlock::allocate(size_t size, bool shared) {
    MemoryBlock block{nullptr, size, -1};
    if (shared) {
        block.descriptor = memfd_create("velaCast picture", MFD_CLOEXEC);
        if (block.descriptor < 0) return {};
        if (ftruncate(block.descriptor, off_t(size)) != 0) {
            close(block.descriptor);
            return {};
        }
    }
    int flags = shared ? MAP_SHARED : MAP_PRIVATE | MAP_ANONYMOUS;
    void* data = mmap(nullptr, size, PROT_READ | PROT_WRITE, flags, block.descriptor, 0);
    if (data == MAP_FAILED) {
        if (shared) close(block.descriptor);
        return {};
    }
    block.data = static_cast<uint8_t*>(data);
    madvise(data, size, MADV_HUGEPAGE);
    if (shared) {
        // All pages at once, since files have small ones: each that is asked for by itself costs more than to fill it.
        madvise(data, size, MADV_POPULATE_WRITE);
    } else {
        // Else each program that is started meanwhile would make the next pictures wait for copies of their pages.
        madvise(data, size, MADV_DONTFORK);
    }
    return block;
}

void MemoryBlock::free() {
    munmap(data, size);
    if (descriptor >= 0) close(descriptor);
    *this = {};
}

MemoryShelf::MemoryShelf(bool shared) : shared_(shared) {
    inheritPriority(mutex_);
}

MemoryShelf::~MemoryShelf() {
    for (auto& idle : idle_) idle.block.free();
}

const std::shared_ptr<MemoryShelf>& MemoryShelf::common() {
    // Never destroyed: pictures may outlive every static object.
    static const auto* shelf = new std::shared_ptr<MemoryShelf>(std::make_shared<MemoryShelf>());
    return *shelf;
}

MemoryBlock MemoryShelf::take(size_t size) {
    {
        std::lock_guard lock(mutex_);
        auto found = std::find_if(idle_.rbegin(), idle_.rend(), [&](const Idle& idle) {
            return idle.block.size >= size && idle.block.size <= size + size / 4;
        });
        if (found != idle_.rend()) {
            MemoryBlock block = found->block;
            idle_.erase(std::next(found).base());
            return block;
        }
        ++alive_;
    }
    MemoryBlock block = MemoryBlock::allocate(size, shared_);
    if (!block.data) {
        std::lock_guard lock(mutex_);
        --alive_;
    }
    return block;
}

void MemoryShelf::give(const MemoryBlock& block) {
    std::lock_guard lock(mutex_);
    idle_.push_back({block, Clock::now()});
}

void MemoryShelf::flush(Clock::duration idle, int minimum) {
    std::vector<Idle> gone;
    {
        std::lock_guard lock(mutex_);
        auto limit = Clock::now() - idle;
        auto end = idle_.begin();
        while (end != idle_.end() && end->since <= limit && alive_ > minimum) ++end, --alive_;
        gone.assign(idle_.begin(), end);
        idle_.erase(idle_.begin(), end);
    }
    for (auto& old : gone) old.block.free();
}

int MemoryShelf::alive() const {
    std::lock_guard lock(mutex_);
    return alive_;
}

} // namespace vela
