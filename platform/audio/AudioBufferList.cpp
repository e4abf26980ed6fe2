#include "platform/audio/AudioBufferList.h"

#include "platform/frames/Vectorized.h"

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <new>

namespace vela {

namespace {

constexpr size_t Line = 64; // a cache line: samples of each buffer begin on one

size_t roundedUp(size_t bytes) {
    return (bytes + Line - 1) / Line * Line;
}

} // namespace

AudioBufferList* AudioBufferListCreate(uint32_t buffers, uint32_t channels, uint32_t bytesPerChannel) {
    size_t each, together;
    if (!buffers || !channels || !bytesPerChannel ||
        __builtin_mul_overflow(size_t(channels), roundedUp(bytesPerChannel), &each) || each > UINT32_MAX ||
        __builtin_mul_overflow(each, size_t(buffers), &together))
        return nullptr;
    const size_t header = roundedUp(sizeof(AudioBufferList) + buffers * sizeof(AudioBuffer));
    auto* memory = static_cast<uint8_t*>(std::aligned_alloc(Line, header + together));
    if (!memory) return nullptr;
    std::memset(memory, 0, header + together);
    auto* list =
        new (memory) AudioBufferList{buffers, reinterpret_cast<AudioBuffer*>(memory + sizeof(AudioBufferList))};
    for (uint32_t i = 0; i < buffers; ++i)
        new (list->buffers + i) AudioBuffer{channels, uint32_t(each), memory + header + i * each};
    return list;
}

void AudioBufferListDispose(AudioBufferList* list) {
    std::free(list);
}

void AudioBufferListMakeBuffersSilent(const AudioBufferList& list) {
    for (const auto& buffer : list)
        if (buffer.data) std::memset(buffer.data, 0, buffer.byteSize);
}

OwnedAudioBufferList makeAudioBufferList(uint32_t channels, uint32_t frames) {
    OwnedAudioBufferList list(AudioBufferListCreate(channels, 1, frames * uint32_t(sizeof(float))));
    if (list)
        for (auto& buffer : *list) buffer.byteSize = frames * uint32_t(sizeof(float));
    return list;
}

VELA_VECTORIZED void cleanSamples(float* samples, uint32_t count) {
    constexpr float Tiniest = 1e-20f, Largest = 1e10f;
    for (uint32_t i = 0; i < count; ++i) {
        const float size = std::abs(samples[i]);
        samples[i] = size >= Tiniest && size <= Largest ? samples[i] : 0; // neither holds for what is no number
    }
}

} // namespace vela
