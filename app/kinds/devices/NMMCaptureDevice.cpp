#include "app/kinds/devices/NMMCaptureDevice.h"

namespace vela {

Ref<NMMCaptureDeviceDelegate> NMMCaptureDevice::delegate() const {
    std::lock_guard lock(delegateMutex_);
    return delegate_.lock();
}

void NMMCaptureDevice::setDelegate(const Weak<NMMCaptureDeviceDelegate>& delegate) {
    std::lock_guard lock(delegateMutex_);
    delegate_ = delegate;
}

void NMMCaptureDevice::captureDeviceHasNewSettings(const QString& name) {
    if (persistedSettings().contains(name)) reportSettings();
}

void NMMCaptureDevice::reportSettings() {
    if (const auto listener = delegate()) listener->hasNewSettings(*this);
}

void NMMCaptureDevice::setAudioChannelCount(int count) {
    QStringList names;
    for (int number = 1; number <= count; ++number) names.append(QStringLiteral("Ch. %1").arg(number));
    if (audioChannels() != names) audioChannels = names;
}

QString NMMCaptureDevice::description() const {
    return QStringLiteral("<%1: 0x%2 name:%3 device:%4 model:%5>")
        .arg(className(), QString::number(quintptr(this), 16), displayName(), deviceIdentifier(), modelIdentifier());
}

QString deviceSettingsRole(MediaType type) {
    return type == MediaType::Audio ? QStringLiteral("audioSettings") : QStringLiteral("videoSettings");
}

} // namespace vela
