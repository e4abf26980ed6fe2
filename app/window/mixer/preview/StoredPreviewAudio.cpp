#include "app/window/mixer/preview/StoredPreviewAudio.h"

#include "platform/data/UserDefaults.h"

#include <algorithm>

namespace vela {

namespace {
const QString deviceKey = QStringLiteral("previewAudioDeviceUID"),
              volumeKey = QStringLiteral("previewAudioDeviceVolume"),
              muteKey = QStringLiteral("previewAudioDeviceMute");
}

StoredPreviewAudio::StoredPreviewAudio() {
    const auto& defaults = UserDefaults::standard();
    if (defaults.value(volumeKey).isValid()) volume_ = float(std::clamp(defaults.doubleValue(volumeKey), 0.0, 1.0));
}

bool StoredPreviewAudio::isMuted() const {
    return UserDefaults::standard().boolValue(muteKey);
}

void StoredPreviewAudio::setMuted(bool isMuted) {
    UserDefaults::standard().setValue(muteKey, isMuted);
}

QString StoredPreviewAudio::audioDeviceUID() const {
    return UserDefaults::standard().stringValue(deviceKey);
}

void StoredPreviewAudio::setAudioDeviceUID(const QString& uid) {
    UserDefaults::standard().setValue(deviceKey, uid.isEmpty() ? QVariant() : uid);
}

void StoredPreviewAudio::storeVolume(float volume) {
    UserDefaults::standard().setValue(volumeKey, double(volume));
}

} // namespace vela
