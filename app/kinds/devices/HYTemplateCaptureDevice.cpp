#include "app/kinds/devices/HYTemplateCaptureDevice.h"

#include "platform/data/Values.h"

namespace vela {

HYTemplateCaptureDevice::HYTemplateCaptureDevice(const NMMCaptureDevice& vanished)
    : hasVideo_(vanished.isVideoDevice()), hasAudio_(vanished.isAudioDevice()) {
    connected = false;
    deviceIdentifier = vanished.deviceIdentifier;
    modelIdentifier = vanished.modelIdentifier;
    displayName = vanished.displayName;
    hasSerialNumber = vanished.hasSerialNumber;
    otherIdentifier = vanished.otherIdentifier;
    place = vanished.place;
    settings_ = vanished.saveSettings();
}

HYTemplateCaptureDevice::HYTemplateCaptureDevice(const QVariantMap& properties) {
    connected = false;
    deviceIdentifier = stringValue(properties.value("uniqueID")).value_or(QString());
    modelIdentifier = stringValue(properties.value("modelUniqueID")).value_or(QString());
    displayName = stringValue(properties.value("name")).value_or(QString());
    place = stringValue(properties.value("place")).value_or(QString());
    hasSerialNumber = boolValue(properties.value("hasSerialNumber")).value_or(false);
    settings_ = mapValue(properties.value("settings")).value_or(QVariantMap());
}

bool HYTemplateCaptureDevice::hasMediaType(MediaType type) const {
    return (type == MediaType::Video && hasVideo_) || (type == MediaType::Audio && hasAudio_);
}

} // namespace vela
