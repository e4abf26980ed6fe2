#include "libs/virtualaudio/HYAudioSharedMemoryRingBuffer.h"

#include "libs/virtualaudio/SharedMemoryBuffer.h"

#include <atomic>
#include <cstring>
#include <sys/mman.h>

namespace vela {

namespace {

constexpr uint32_t MostBuffers = 64;

std::atomic_ref<uint64_t> counterIn(uint8_t* memory) {
    return std::atomic_ref(*reinterpret_cast<uint64_t*>(memory + offsetof(AudioRingLayout, writeCounter)));
}

} // namespace

std::unique_ptr<HYAudioSharedMemoryRingBuffer> HYAudioSharedMemoryRingBuffer::get(const QByteArray& uid) {
    SharedMemoryBuffer shared;
    if (uid.isEmpty() || getSharedMemoryBuffer_POSIX(shared, uid) != 0) return nullptr;
    const size_t size = shared.size();
    if (size < sizeof(AudioRingLayout)) return nullptr;
    void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, shared.descriptor(), 0);
    if (memory == MAP_FAILED) {
        reportSystemError("mmap");
        return nullptr;
    }
    std::unique_ptr<HYAudioSharedMemoryRingBuffer> ring(
        new HYAudioSharedMemoryRingBuffer(static_cast<uint8_t*>(memory), size));
    return ring->readLayout() ? std::move(ring) : nullptr;
}

HYAudioSharedMemoryRingBuffer::~HYAudioSharedMemoryRingBuffer() {
    if (munmap(memory_, size_) != 0) reportSystemError("munmap");
}

bool HYAudioSharedMemoryRingBuffer::readLayout() {
    AudioRingLayout layout;
    std::memcpy(&layout, memory_, sizeof layout);
    capacity_ = layout.capacityFrames;
    bytesPerFrame_ = layout.bytesPerFrame;
    if (capacity_ < 2 || bytesPerFrame_ < 1 || layout.bufferCount < 1 || layout.bufferCount > MostBuffers) return false;
    size_t left = size_ - sizeof layout;
    if (layout.ownBytes > left || layout.ownBytes % alignof(float)) return false;
    left -= layout.ownBytes;
    const size_t descriptions = layout.bufferCount * sizeof(AudioRingLayout::Buffer);
    if (descriptions > left) return false;
    left -= descriptions;
    const uint8_t* description = memory_ + sizeof layout + layout.ownBytes;
    uint8_t* samples = memory_ + sizeof layout + layout.ownBytes + descriptions;
    for (uint32_t i = 0; i < layout.bufferCount; ++i) {
        AudioRingLayout::Buffer buffer;
        std::memcpy(&buffer, description + i * sizeof buffer, sizeof buffer);
        if (buffer.byteSize > left || uint64_t(capacity_) * bytesPerFrame_ > buffer.byteSize) return false;
        buffers_.push_back({buffer.channels, samples});
        samples += buffer.byteSize;
        left -= buffer.byteSize;
    }
    return true;
}

uint64_t HYAudioSharedMemoryRingBuffer::writeCounter() const {
    return counterIn(memory_).load();
}

AudioStatus HYAudioSharedMemoryRingBuffer::store(const AudioBufferList& list, uint32_t frames, uint64_t position) {
    if (!frames || frames > capacity_ || list.count != buffers_.size()) return AudioBadArgument;
    for (uint32_t i = 0; i < list.count; ++i)
        if (list[i].channels != buffers_[i].channels || list[i].byteSize < uint64_t(frames) * bytesPerFrame_)
            return AudioBadArgument;

    const auto copy = [&](uint32_t from, uint32_t to, uint32_t count) {
        for (uint32_t i = 0; i < list.count; ++i)
            std::memcpy(buffers_[i].samples + size_t(to) * bytesPerFrame_,
                        static_cast<const uint8_t*>(list[i].data) + size_t(from) * bytesPerFrame_,
                        size_t(count) * bytesPerFrame_);
        counterIn(memory_).fetch_add(count);
    };
    // The place behind the length is used when a store reaches that far, and only then.
    const uint32_t start = uint32_t(position % (capacity_ - 1));
    const uint32_t first = std::min(frames, capacity_ - start);
    copy(0, start, first);
    if (first < frames) copy(first, 0, frames - first);
    return AudioOk;
}

} // namespace vela
