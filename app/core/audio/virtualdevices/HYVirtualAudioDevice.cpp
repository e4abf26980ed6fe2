#include "app/core/audio/virtualdevices/HYVirtualAudioDevice.h"

#include "app/base/shell/diagnostics/HYDiagnostics.h"
#include "app/core/audio/core/HYAudioDSP.h"
#include "libs/virtualaudio/HYAudioSharedMemoryRingBuffer.h"
#include "libs/virtualaudio/HYAudioSharedMemoryRingBufferClientInfo.h"
#include "libs/virtualaudio/VirtualDriverTransaction.h"

#include <bit>

namespace vela {

namespace {

using Table = HYAudioSharedMemoryRingBufferClientInfo;
using Transaction = VirtualDriverTransaction;

constexpr uint32_t MostFrames = AudioRingLayout::LongestStore, Channels = 2;

OwnedAudioBufferList interleavedList() {
    return OwnedAudioBufferList(AudioBufferListCreate(1, Channels, MostFrames * sizeof(float)));
}

void logNoLock(const Transaction& transaction) {
    HYDiagnostics::shared().log(
        QStringLiteral("Error occurred when requiring com link lock, timeout: %1").arg(transaction.timeout));
}

} // namespace

Ref<HYVirtualAudioDevice> HYVirtualAudioDevice::create(const QString& displayName, const QString& identifier,
                                                       double sampleRate, uint32_t bufferFrameSize,
                                                       uint8_t deviceType) {
    if (displayName.isEmpty() || identifier.isEmpty() || !(sampleRate > 0) || !bufferFrameSize) return nullptr;
    auto table = Table::get();
    if (!table) return nullptr;
    const QByteArray uid = identifier.toUtf8();
    std::unique_ptr<HYAudioSharedMemoryRingBuffer> ring;
    Transaction transaction;
    const auto outcome = transaction.run(
        Seconds(5), Transaction::Create, [&] { table->addClient(displayName.toUtf8(), uid, deviceType, sampleRate); },
        [&] { ring = HYAudioSharedMemoryRingBuffer::get(uid); });
    if (outcome == Transaction::NoLock)
        logNoLock(transaction);
    else if (outcome == Transaction::NotReleased)
        HYDiagnostics::shared().log(
            QStringLiteral("Error occurred when releasing com link lock, timeout: %1").arg(transaction.timeout));
    else if (!ring)
        HYDiagnostics::shared().log(QStringLiteral("Error occurred getting the virtual audio output buffer."));
    if (!ring) return nullptr;
    return make<HYVirtualAudioDevice>(displayName, identifier, sampleRate, deviceType, std::move(ring));
}

HYVirtualAudioDevice::HYVirtualAudioDevice(const QString& displayName, const QString& identifier, double sampleRate,
                                           uint8_t deviceType, std::unique_ptr<HYAudioSharedMemoryRingBuffer> ring)
    : displayName_(displayName),
      identifier_(identifier),
      sampleRate_(sampleRate),
      deviceType_(deviceType),
      ring_(std::move(ring)),
      interleaved_(interleavedList()) {}

HYVirtualAudioDevice::~HYVirtualAudioDevice() = default;

QString HYVirtualAudioDevice::displayName() const {
    std::lock_guard lock(mutex_);
    return displayName_;
}

void HYVirtualAudioDevice::updateVirtualAudioDeviceName(const QString& name, double sampleRate) {
    auto table = Table::get();
    if (!table) return;
    const QByteArray uid = identifier_.toUtf8();
    Transaction().run(Seconds(2), Transaction::Use, [&] {
        if (!name.isEmpty()) {
            table->renameClient(uid, name.toUtf8());
            std::lock_guard lock(mutex_);
            displayName_ = name;
        }
        if (sampleRate > 0 && table->setSampleRate(uid, sampleRate) == 0) sampleRate_ = sampleRate;
    });
}

void HYVirtualAudioDevice::releaseVirtualOutputRingBuffer() {
    auto table = Table::get();
    if (!table) return;
    Transaction transaction;
    const auto outcome =
        transaction.run(Seconds(5), Transaction::Destroy, [&] { table->removeClient(identifier_.toUtf8()); });
    if (outcome == Transaction::NoLock) logNoLock(transaction);
}

void HYVirtualAudioDevice::setOutputDestination(const Ref<VirtualAudioClient>& destination) {
    destination_ = destination;
    mix_ = destination ? destination->audioProviderAudioMix() : nullptr;
}

// The real-time thread

uint32_t HYVirtualAudioDevice::wantedMix() const {
    return mix_ ? mix_->load(std::memory_order_relaxed) : UINT32_MAX;
}

AudioStatus HYVirtualAudioDevice::take(const AudioBufferList& list, uint32_t frames) {
    if (frames > MostFrames) return AudioBadArgument;
    align(frames);
    if (const AudioStatus status = HYAudioDSP_Interleave(list, *interleaved_, frames)) return status;
    return ring_->store(*interleaved_, frames, ring_->writeCounter());
}

// After the engine's buffer has changed its size, some silence leads to a place from where no buffer reaches across the
// ring's end: see AudioRingLayout.
void HYVirtualAudioDevice::align(uint32_t frames) {
    const uint64_t position = ring_->writeCounter();
    if (!std::has_single_bit(frames) || position % frames == 0) return;
    AudioBufferListMakeBuffersSilent(*interleaved_);
    ring_->store(*interleaved_, uint32_t(frames - position % frames), position);
}

} // namespace vela
