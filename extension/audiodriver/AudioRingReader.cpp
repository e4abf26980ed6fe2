#include "extension/audiodriver/AudioRingReader.h"

#include "libs/virtualaudio/HYAudioSharedMemoryRingBufferClientInfo.h"
#include "platform/threads/Log.h"

#include <algorithm>
#include <cerrno>

namespace vela {

namespace {

constexpr uint64_t Mark = 0x676e695261636576; // in the driver's own field: the memory is one of these rings
constexpr uint32_t Length = 16 * AudioRingLayout::LongestStore; // frames, more than a second
constexpr size_t SamplesOffset = sizeof(AudioRingLayout) + sizeof(AudioRingLayout::Buffer);

AudioRingLayout emptyRing() {
    AudioRingLayout layout;
    layout.driversOwn = Mark;
    layout.capacityFrames = Length + 1;
    layout.bytesPerFrame = AudioRingReader::BytesPerFrame;
    return layout;
}

bool isRing(const SharedMemoryBuffer& memory) {
    AudioRingLayout layout;
    if (!memory.read(0, &layout, sizeof layout)) return false;
    layout.writeCounter = 0;
    const AudioRingLayout expected = emptyRing();
    return std::memcmp(&layout, &expected, sizeof layout) == 0;
}

// Beside the rings lie other things that are shared; a device's name must not reach them.
bool isFreeForRings(const QByteArray& uid) {
    return !uid.contains('/') && !uid.startsWith('.') && !uid.startsWith("sem.") &&
           !uid.startsWith(HYAudioSharedMemoryRingBufferClient::recordName("")) &&
           uid != HYAudioSharedMemoryRingBufferClientInfoIPCReferenceName_velaCast;
}

} // namespace

std::unique_ptr<AudioRingReader> AudioRingReader::create(const QByteArray& uid) {
    SharedMemoryBuffer memory;
    if (!isFreeForRings(uid)) return nullptr;
    const int error = findSharedMemoryBuffer(memory, uid);
    if (error && error != ENOENT) return nullptr;
    const AudioRingLayout layout = emptyRing();
    const AudioRingLayout::Buffer buffer{Channels, layout.capacityFrames * BytesPerFrame};
    const size_t size = SamplesOffset + buffer.byteSize;
    if (memory) {
        if (!isRing(memory) || memory.size() != size) {
            velaLog(LogAudio, 1, QStringLiteral("%1 is taken by another program").arg(QString::fromUtf8(uid)));
            return nullptr;
        }
    } else {
        const bool isMade = createSharedMemoryBuffer_POSIX(memory, size, uid) == 0 &&
                            memory.write(sizeof layout, &buffer, sizeof buffer) &&
                            memory.write(0, &layout, sizeof layout);
        if (!isMade) return nullptr;
    }
    std::unique_ptr<AudioRingReader> reader(new AudioRingReader(uid, std::move(memory)));
    reader->skip();
    return reader;
}

AudioRingReader::~AudioRingReader() {
    if (!keepsName_) destroySharedMemoryBuffer_POSIX(uid_);
}

uint64_t AudioRingReader::writeCounter() const {
    uint64_t counter = position_;
    memory_.read(offsetof(AudioRingLayout, writeCounter), &counter, sizeof counter);
    return counter;
}

void AudioRingReader::skip() {
    position_ = writeCounter();
}

std::span<const float> AudioRingReader::peek() {
    const uint64_t written = writeCounter();
    if (written < position_ || written - position_ > Length / 4) position_ = written;
    const uint64_t place = position_ % Length;
    const auto frames = uint32_t(std::min({written - position_, Length - place, uint64_t(LongestRead)}));
    const size_t offset = SamplesOffset + place * BytesPerFrame;
    if (!frames || !memory_.read(offset, samples_.data(), size_t(frames) * BytesPerFrame)) return {};
    cleanSamples(samples_.data(), frames * Channels);
    return {samples_.data(), size_t(frames) * Channels};
}

} // namespace vela
