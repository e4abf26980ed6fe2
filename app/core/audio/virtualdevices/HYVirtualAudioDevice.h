#pragma once

#include "app/core/audio/graph/RealtimeMixOutput.h"
#include "app/core/audio/virtualdevices/VirtualAudioClient.h"
#include "platform/object/Object.h"
#include "platform/threads/Queue.h"

namespace vela {

class HYAudioSharedMemoryRingBuffer;

// A sound device that other programs can record, and that the application plays a mix into. The engine's real-time
// thread hands it the mix. All but that belongs to HYVirtualAudioDeviceManager.
class HYVirtualAudioDevice : public Object, public RealtimeMixOutput {
public:
    // Asks the driver for the device: blocks for up to 10 s, and longer while other processes have their turn. Null
    // when there is no driver, it refuses, or an argument is empty or 0.
    static Ref<HYVirtualAudioDevice> create(const QString& displayName, const QString& identifier, double sampleRate,
                                            uint32_t bufferFrameSize, uint8_t deviceType);
    HYVirtualAudioDevice(const QString& displayName, const QString& identifier, double sampleRate, uint8_t deviceType,
                         std::unique_ptr<HYAudioSharedMemoryRingBuffer> ring);
    ~HYVirtualAudioDevice() override;

    QString displayName() const;
    const QString& uniqueIdentifier() const { return identifier_; }
    double sampleRate() const { return sampleRate_; }
    uint8_t deviceType() const { return deviceType_; }

    // Blocks for up to 4 s. An empty name or a rate of 0 leaves it as it is.
    void updateVirtualAudioDeviceName(const QString& name, double sampleRate);
    // Has the driver remove the device. Blocks for up to 10 s.
    void releaseVirtualOutputRingBuffer();

    // To be set before the engine gets the device. Held weakly.
    void setOutputDestination(const Ref<VirtualAudioClient>& destination);
    Ref<VirtualAudioClient> outputDestination() const { return destination_.lock(); }

    uint32_t wantedMix() const override;
    AudioStatus take(const AudioBufferList& list, uint32_t frames) override;

private:
    void align(uint32_t frames);

    mutable std::mutex mutex_; // guards the name
    QString displayName_;
    const QString identifier_;
    std::atomic<double> sampleRate_;
    const uint8_t deviceType_;
    const std::unique_ptr<HYAudioSharedMemoryRingBuffer> ring_;
    const OwnedAudioBufferList interleaved_; // the real-time thread's
    Weak<VirtualAudioClient> destination_;
    std::shared_ptr<const std::atomic<uint32_t>> mix_;
};

// A virtual device that the user made and other programs play into, as the driver lists it.
struct HYCaptureAudioDevice {
    QString name, uid;
    double sampleRate = 0;
    QString description() const { return uid + ' ' + name; }
};

} // namespace vela
