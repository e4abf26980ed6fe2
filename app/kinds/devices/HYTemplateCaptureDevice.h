#pragma once

#include "app/kinds/devices/NMMCaptureDevice.h"

namespace vela {

// Stands for a device that is not there, and keeps its identity and settings until it returns.
class HYTemplateCaptureDevice : public NMMCaptureDevice {
public:
    explicit HYTemplateCaptureDevice(const NMMCaptureDevice& vanished);
    // From a stored record, which does not tell what the device has: it counts as video and audio.
    explicit HYTemplateCaptureDevice(const QVariantMap& properties);

    bool hasMediaType(MediaType type) const override;
    void startMediaType(MediaType, const Queue&) override {}
    void stopMediaType(MediaType) override {}
    void loadSettings(const QVariantMap& settings) override { settings_ = settings; }
    QVariantMap saveSettings() const override { return settings_; }

private:
    const bool hasVideo_ = true, hasAudio_ = true;
    Property<QVariantMap> settings_{this, "settings"};
};

} // namespace vela
