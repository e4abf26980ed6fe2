#include "app/kinds/devices/cameras/SoundCaptureDevice.h"

#include <algorithm>
#include <tuple>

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

// Our virtual outputs would feed the show back into itself. Of our virtual devices only those are inputs that others
// play into, through an output "<UID>.in"; its monitor would be the same sound once more.
static bool isOurOwnSound(const AudioDeviceInfo& info, const std::vector<AudioDeviceInfo>& all) {
    const bool isOurs = info.uid.startsWith(u"velaCast:") || info.uid.startsWith(u"velaCast_");
    return isOurs && std::ranges::find(all, QString(info.uid + ".in"), &AudioDeviceInfo::uid) == all.end();
}

std::vector<AudioDeviceInfo> SoundCaptureDevice::inputsOf(const AudioDevices& sound) {
    const auto all = sound.devices();
    auto inputs = all;
    std::erase_if(inputs, [&](const auto& info) { return info.inputChannels <= 0 || isOurOwnSound(info, all); });
    std::ranges::stable_sort(inputs, {}, [usual = sound.defaultDevice(AudioDevices::Input)](const auto& info) {
        return std::tuple(isMonitor(info), info.isEmptySocket, info.id != usual);
    });
    return inputs;
}

bool SoundCaptureDevice::isBuiltIn(const AudioDeviceInfo& info) {
    return info.uid.startsWith(u"alsa_input.pci-") || info.uid.startsWith(u"alsa_input.platform-");
}

AudioStreamDescription SoundCaptureDevice::audioDescription() const {
    return AudioStreamDescription::planarFloat(sampleRate_, channels_);
}

} // namespace vela
