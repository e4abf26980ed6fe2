#include "app/kinds/devices/cameras/SoundCaptureDevice.h"

namespace vela {

SoundCaptureDevice::SoundCaptureDevice(const AudioDeviceInfo& info) {
    deviceIdentifier = info.uid;
    place = info.place.section(QStringLiteral("/sound/"), 0, 0); // cards are numbered anew each time
    updateCaptureDevice(info);
}

void SoundCaptureDevice::updateCaptureDevice(const AudioDeviceInfo& info) {
    sampleRate_ = info.sampleRate;
    channels_ = info.inputChannels;
    setAudioChannelCount(info.inputChannels);
    if (displayName() != info.name) displayName = info.name;
    if (const QString found = obstacleOf(info, AudioDevices::Input); obstacle() != found) obstacle = found;
}

bool SoundCaptureDevice::isBuiltIn(const AudioDeviceInfo& info) {
    return info.uid.startsWith(u"alsa_input.pci-") || info.uid.startsWith(u"alsa_input.platform-");
}

AudioStreamDescription SoundCaptureDevice::audioDescription() const {
    return AudioStreamDescription::planarFloat(sampleRate_, channels_);
}

} // namespace vela
