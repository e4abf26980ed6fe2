#pragma once

#include "app/kinds/devices/NMMCaptureDevice.h"
#include "platform/audio/AudioDevices.h"

namespace vela {

// A microphone or another input of the sound server. The audio engine reads it by itself, so nothing runs here. The
// server names no models: none stands in for another.
class SoundCaptureDevice : public NMMCaptureDevice {
public:
    explicit SoundCaptureDevice(const AudioDeviceInfo& info);
    // Takes over what has changed.
    void updateCaptureDevice(const AudioDeviceInfo& info);

    // The system's inputs, other than those that we feed ourselves: first the one that the desktop uses, then those
    // that may be heard, sockets without a plug, and the monitors of outputs.
    static std::vector<AudioDeviceInfo> inputsOf(const AudioDevices& sound);

    // Whether the device hears what an output plays.
    static bool isMonitor(const AudioDeviceInfo& info) { return info.uid.endsWith(u".monitor"); }
    static bool isBuiltIn(const AudioDeviceInfo& info);

    bool hasMediaType(MediaType type) const override { return type == MediaType::Audio; }
    void startMediaType(MediaType, const Queue&) override {}
    void stopMediaType(MediaType) override {}
    void loadSettings(const QVariantMap&) override {}
    QVariantMap saveSettings() const override { return {}; }
    AudioStreamDescription audioDescription() const override;
    QString audioDeviceUid() const override { return deviceIdentifier; }

private:
    std::atomic<double> sampleRate_ = 0;
    std::atomic<int> channels_ = 0;
};

} // namespace vela
