#pragma once

#include "app/core/audio/outputs/AudioOutput.h"

namespace vela {

// Stands for a device that a show uses and that is not there.
class HYAudioOutputTemplateDevice : public AudioOutput {
public:
    HYAudioOutputTemplateDevice(const QString& uid, const QString& name)
        : uid_(uid), name_(name.isEmpty() ? QStringLiteral("Unknown Device") : name) {}
    explicit HYAudioOutputTemplateDevice(const AudioOutput& device)
        : HYAudioOutputTemplateDevice(device.deviceUID(), device.name()) {}

    QString name() const override { return name_; }
    QString displayName() const override { return name_ + QStringLiteral(" (unavailable)"); }
    QString deviceUID() const override { return uid_; }

private:
    const QString uid_, name_;
};

} // namespace vela
