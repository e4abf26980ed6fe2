#pragma once

#include "platform/audio/AudioBufferList.h"

#include <QByteArray>
#include <vector>

namespace vela {

// The head of the memory in which an output device's sound reaches the driver. The driver fills it in. Behind it lie
// `ownBytes` bytes of the driver's, a description of each buffer, and the buffers' samples.
struct AudioRingLayout {
    uint64_t driversOwn = 0;
    uint32_t bufferCount = 1;
    uint32_t capacityFrames = 0;
    uint32_t bytesPerFrame = 0;
    uint32_t reserved = 0;
    uint64_t writeCounter = 0; // frames stored so far
    uint64_t driversOwn2[2] = {};
    uint64_t ownBytes = 0;

    struct Buffer {
        uint32_t channels = 0, byteSize = 0;
        uint64_t reserved = 0;
    };
    // Frame p lies at p modulo this, as long as no store reaches across the end. Stores of a power of two up to
    // LongestStore frames never do in a ring whose length is a multiple of that.
    uint32_t length() const { return capacityFrames - 1; }
    static constexpr uint32_t LongestStore = 4096;
};
static_assert(sizeof(AudioRingLayout) == 56 && sizeof(AudioRingLayout::Buffer) == 16);

// The application's end of a ring, which writes to its memory. That is looked through once, when it is opened; whatever
// others write to it later, nothing is stored outside.
class HYAudioSharedMemoryRingBuffer {
public:
    // Null when there is none for that device, or it is damaged.
    static std::unique_ptr<HYAudioSharedMemoryRingBuffer> get(const QByteArray& uid);
    ~HYAudioSharedMemoryRingBuffer();
    HYAudioSharedMemoryRingBuffer(const HYAudioSharedMemoryRingBuffer&) = delete;
    HYAudioSharedMemoryRingBuffer& operator=(const HYAudioSharedMemoryRingBuffer&) = delete;

    uint64_t writeCounter() const;
    // Stores at the position, which is the write counter. For one real-time thread. AudioBadArgument, and nothing is
    // stored, when the list does not have the ring's buffers and channels or the frames don't fit.
    AudioStatus store(const AudioBufferList& list, uint32_t frames, uint64_t position);

private:
    HYAudioSharedMemoryRingBuffer(uint8_t* memory, size_t size) : memory_(memory), size_(size) {}
    bool readLayout();

    struct Buffer {
        uint32_t channels;
        uint8_t* samples;
    };
    uint8_t* const memory_;
    const size_t size_; // as it was mapped, whatever became of the object
    uint32_t capacity_ = 0, bytesPerFrame_ = 0;
    std::vector<Buffer> buffers_;
};

} // namespace vela
