#pragma once

#include "app/window/mixer/preview/HYPreviewAudioViewController.h"

namespace vela {

// Keeps the monitor's settings among the user defaults: those of all previews of files.
class StoredPreviewAudio : public HYPreviewAudioPersistenceDataSource {
public:
    StoredPreviewAudio();
    bool isMuted() const override;
    void setMuted(bool isMuted) override;
    QString audioDeviceUID() const override;
    void setAudioDeviceUID(const QString& uid) override;
    float audioDeviceVolume() const override { return volume_; }
    void setAudioDeviceVolume(float volume) override { volume_ = volume; }
    void storeVolume(float volume) override;

private:
    float volume_ = 1;
};

} // namespace vela
