#pragma once

#include "platform/audio/AudioBufferList.h"
#include "platform/frames/AudioFormat.h"

#include <atomic>

namespace vela {

// Passes blocks of planar floats, each with its time, from one writing thread to one reading thread. Neither ever
// waits, locks or allocates.
class AudioBlockBuffer {
public:
    // Holds blocks of together `bytes` bytes, rounded up to whole pages; each block takes some 100 bytes beside its
    // samples. `isValid` is false when the memory is not to be had.
    explicit AudioBlockBuffer(size_t bytes);
    ~AudioBlockBuffer();
    AudioBlockBuffer(const AudioBlockBuffer&) = delete;
    AudioBlockBuffer& operator=(const AudioBlockBuffer&) = delete;
    bool isValid() const { return memory_; }

    // The writer's side. Writes all frames or, when there is no room, nothing and answers false.
    bool write(const AudioBufferList& list, uint32_t frames, const AudioTimeStamp& time);
    // How many frames one more block could hold.
    uint32_t freeFrames(uint32_t channels) const;
    // Has the reader drop everything written so far, before it reads on.
    void requestClear();

    // The reader's side.
    struct Block {
        AudioTimeStamp time; // of the first frame that is left; its sample time advances as frames are consumed
        uint32_t frames = 0;
        uint32_t channels = 0;
        const float* channel(uint32_t index) const { return samples + size_t(index) * stride; }
        const float* samples = nullptr;
        uint32_t stride = 0;
    };
    // The oldest block; false when there is none.
    bool peek(Block& block);
    // Lets go of the first frames of the oldest block, at most all of it.
    void consume(uint32_t frames);
    // Takes frames across blocks and answers how many there were. Without a list they are dropped. A block with fewer
    // channels than the list repeats them. `time` gets the time of the first frame.
    uint32_t read(const AudioBufferList* into, uint32_t frames, AudioTimeStamp* time = nullptr);
    void clear();

    // From either side.
    uint32_t storedFrames() const;

private:
    struct Header;
    Header* head();

    uint8_t* memory_ = nullptr; // mapped twice in a row, so that no block is cut at the end
    size_t capacity_ = 0;
    alignas(64) std::atomic<uint64_t> written_{0}, framesWritten_{0};
    std::atomic<uint64_t> clearUpTo_{0};
    alignas(64) std::atomic<uint64_t> read_{0}, framesRead_{0};
};

} // namespace vela
