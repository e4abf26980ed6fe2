#pragma once

#include "libs/virtualaudio/HYAudioSharedMemoryRingBuffer.h"
#include "libs/virtualaudio/SharedMemoryBuffer.h"

#include <span>

namespace vela {

// Makes the memory in which the application stores an output device's sound, and reads it: stereo floats, interleaved.
class AudioRingReader {
public:
    static constexpr uint32_t Channels = 2, BytesPerFrame = Channels * sizeof(float), LongestRead = 512;

    // Takes over the ring of a driver that ended, so that an application that has it open goes on. Null when the device
    // has the name of something else that is shared.
    static std::unique_ptr<AudioRingReader> create(const QByteArray& uid);
    // Takes the name away, unless it is kept for the next driver.
    ~AudioRingReader();
    void keepName() { keepsName_ = true; }

    // The next frames, empty when there are none. They stay next until `consume`. A reader that is a quarter of the
    // ring behind skips to the newest.
    std::span<const float> peek();
    void consume(size_t samples) { position_ += samples / Channels; }
    uint64_t waitingFrames() const { return writeCounter() - position_; }
    // Drops everything that is there.
    void skip();

private:
    AudioRingReader(const QByteArray& uid, SharedMemoryBuffer memory) : uid_(uid), memory_(std::move(memory)) {}
    uint64_t writeCounter() const;

    const QByteArray uid_;
    const SharedMemoryBuffer memory_;
    bool keepsName_ = false;
    uint64_t position_ = 0;
    std::vector<float> samples_ = std::vector<float>(LongestRead * Channels);
};

} // namespace vela
