#pragma once

#include "app/core/interfaces/HYAudioDataProvider.h"

#include <QList>

namespace vela {

// What the audio engine knows of a capture device that has sound.
class AudioInputDevice : public HYAudioDataProvider {
public:
    virtual QString deviceIdentifier() const = 0; // stored to find the device again
    // The UID of the sound device behind it; empty when the device only gives buffers.
    virtual QString audioDeviceUid() const { return {}; }
    // Channels that the device lacks become its last one.
    virtual QList<int> validateChannelMap(const QList<int>& map) const = 0;
};

} // namespace vela
