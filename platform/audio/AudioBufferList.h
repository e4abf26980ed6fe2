#pragma once

#include <cstdint>
#include <memory>

namespace vela {

// 0, or what went wrong. The numbers are logged and handed on, so they stay as they are.
using AudioStatus = int32_t;
enum AudioStatusCode : AudioStatus {
    AudioOk = 0,
    AudioBadArgument = -50,
    AudioNoMemory = -108,
    AudioNodeNotFound = -10860,
    AudioInvalidConnection = -10861, // the input is taken, or sound would run in a circle
    AudioWrongThread = -10863,       // configuring from inside a render
    AudioInvalidScope = -10866,
    AudioNotInitialized = -10867,
    AudioBadFormat = -10868,
    AudioTooManyFrames = -10874,
    AudioNoConnection = -10876,
    AudioInvalidElement = -10877,
    AudioInvalidParameter = -10878,
    AudioInvalidProperty = -10879,
    AudioBadDevice = 560227702, // no such device, or it is gone
};

// One run of samples: a channel, or several interleaved.
struct AudioBuffer {
    uint32_t channels = 1;
    uint32_t byteSize = 0;
    void* data = nullptr;
    float* samples() const { return static_cast<float*>(data); }
};

// The buffers of a stretch of sound, one for each channel unless it is interleaved. It shows the samples and owns
// nothing; a copy shows the same ones.
struct AudioBufferList {
    uint32_t count = 0;
    AudioBuffer* buffers = nullptr;

    AudioBuffer& operator[](uint32_t index) const { return buffers[index]; }
    AudioBuffer* begin() const { return buffers; }
    AudioBuffer* end() const { return buffers + count; }
};

// A list and its zero-filled samples in one allocation; each buffer takes `channels` times the bytes rounded up to 64,
// and says so in its size. Null when an argument is 0 or the memory is not to be had.
AudioBufferList* AudioBufferListCreate(uint32_t buffers, uint32_t channels, uint32_t bytesPerChannel);
void AudioBufferListDispose(AudioBufferList* list);
// Zeroes each buffer over its size.
void AudioBufferListMakeBuffersSilent(const AudioBufferList& list);

struct AudioBufferListDisposer {
    void operator()(AudioBufferList* list) const { AudioBufferListDispose(list); }
};
using OwnedAudioBufferList = std::unique_ptr<AudioBufferList, AudioBufferListDisposer>;
// Planar floats of exactly that many frames.
OwnedAudioBufferList makeAudioBufferList(uint32_t channels, uint32_t frames);

// Puts silence in place of what is no number, infinite, or too small to be heard but slow to compute with. For all
// samples that come from outside: one of them would stay in a filter or a meter for good.
void cleanSamples(float* samples, uint32_t count);

} // namespace vela
