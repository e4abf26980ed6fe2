#include "platform/audio/AudioBlockBuffer.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <sys/mman.h>
#include <unistd.h>

namespace vela {

// In front of each block's samples. The writer fills it; then it is the reader's.
struct AudioBlockBuffer::Header {
    AudioTimeStamp time;
    uint32_t bytes; // of the whole block
    uint32_t channels;
    uint32_t stride; // frames of a channel, as written
    uint32_t first;  // frame that is not consumed yet
};

namespace {

size_t roundedUp(size_t size, size_t unit) {
    return (size + unit - 1) / unit * unit;
}

// Maps the same memory twice in a row.
uint8_t* mapTwice(size_t bytes) {
    const int file = memfd_create("audio", MFD_CLOEXEC);
    if (file < 0) return nullptr;
    void* twice = MAP_FAILED;
    if (ftruncate(file, off_t(bytes)) == 0)
        twice = mmap(nullptr, 2 * bytes, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (twice != MAP_FAILED) {
        const int how = MAP_SHARED | MAP_FIXED | MAP_POPULATE;
        auto* at = static_cast<uint8_t*>(twice);
        if (mmap(at, bytes, PROT_READ | PROT_WRITE, how, file, 0) == MAP_FAILED ||
            mmap(at + bytes, bytes, PROT_READ | PROT_WRITE, how, file, 0) == MAP_FAILED) {
            munmap(twice, 2 * bytes);
            twice = MAP_FAILED;
        }
    }
    close(file);
    return twice == MAP_FAILED ? nullptr : static_cast<uint8_t*>(twice);
}

} // namespace

AudioBlockBuffer::AudioBlockBuffer(size_t bytes)
    : capacity_(roundedUp(std::max<size_t>(bytes, 1), size_t(sysconf(_SC_PAGESIZE)))) {
    memory_ = mapTwice(capacity_);
}

AudioBlockBuffer::~AudioBlockBuffer() {
    if (memory_) munmap(memory_, 2 * capacity_);
}

bool AudioBlockBuffer::write(const AudioBufferList& list, uint32_t frames, const AudioTimeStamp& time) {
    if (!frames || !list.count || frames > freeFrames(list.count)) return false;
    const uint64_t at = written_.load(std::memory_order_relaxed);
    const size_t bytes = roundedUp(sizeof(Header) + size_t(frames) * list.count * sizeof(float), alignof(Header));
    auto* header = new (memory_ + at % capacity_) Header{time, uint32_t(bytes), list.count, frames, 0};
    auto* samples = reinterpret_cast<float*>(header + 1);
    for (const auto& buffer : list) {
        std::memcpy(samples, buffer.data, frames * sizeof(float));
        samples += frames;
    }
    framesWritten_.fetch_add(frames, std::memory_order_relaxed);
    written_.store(at + bytes, std::memory_order_release);
    return true;
}

uint32_t AudioBlockBuffer::freeFrames(uint32_t channels) const {
    if (!memory_ || !channels) return 0;
    const size_t used = written_.load(std::memory_order_relaxed) - read_.load(std::memory_order_acquire);
    const size_t overhead = sizeof(Header) + alignof(Header);
    const size_t left = capacity_ - used;
    return left > overhead ? uint32_t((left - overhead) / (channels * sizeof(float))) : 0;
}

void AudioBlockBuffer::requestClear() {
    clearUpTo_.store(written_.load(std::memory_order_relaxed), std::memory_order_release);
}

AudioBlockBuffer::Header* AudioBlockBuffer::head() {
    const uint64_t clearUpTo = clearUpTo_.load(std::memory_order_acquire);
    for (;;) {
        const uint64_t at = read_.load(std::memory_order_relaxed);
        if (at == written_.load(std::memory_order_acquire)) return nullptr;
        auto* header = reinterpret_cast<Header*>(memory_ + at % capacity_);
        if (at >= clearUpTo) return header;
        framesRead_.fetch_add(header->stride - header->first, std::memory_order_relaxed);
        read_.store(at + header->bytes, std::memory_order_release);
    }
}

bool AudioBlockBuffer::peek(Block& block) {
    const Header* header = head();
    if (!header) return false;
    block.time = header->time;
    block.frames = header->stride - header->first;
    block.channels = header->channels;
    block.samples = reinterpret_cast<const float*>(header + 1) + header->first;
    block.stride = header->stride;
    return true;
}

void AudioBlockBuffer::consume(uint32_t frames) {
    Header* header = head();
    if (!header) return;
    frames = std::min(frames, header->stride - header->first);
    header->first += frames;
    header->time.sampleTime += frames;
    framesRead_.fetch_add(frames, std::memory_order_relaxed);
    if (header->first == header->stride) read_.fetch_add(header->bytes, std::memory_order_release);
}

uint32_t AudioBlockBuffer::read(const AudioBufferList* into, uint32_t frames, AudioTimeStamp* time) {
    uint32_t done = 0;
    Block block;
    while (done < frames && peek(block)) {
        if (time && done == 0) *time = block.time;
        const uint32_t count = std::min(frames - done, block.frames);
        for (uint32_t i = 0; into && i < into->count; ++i)
            std::memcpy((*into)[i].samples() + done, block.channel(i % block.channels), count * sizeof(float));
        consume(count);
        done += count;
    }
    return done;
}

void AudioBlockBuffer::clear() {
    read(nullptr, UINT32_MAX);
}

uint32_t AudioBlockBuffer::storedFrames() const {
    const uint64_t read = framesRead_.load(std::memory_order_relaxed);
    return uint32_t(framesWritten_.load(std::memory_order_relaxed) - read);
}

} // namespace vela
