#pragma once

#include "audio/AudioBufferList.h"
#include "frames/AudioFormat.h"
#include "object/Object.h"

#include <QList>

namespace vela {

class AudioOutput;
struct HYAudioRingBuffer;
struct MixClock;

// Told by a device of what happened to it, on any thread.
class HYAudioOutputDeviceDelegate {
public:
    virtual ~HYAudioOutputDeviceDelegate() = default;
    virtual void outputDeviceConfigurationChanged(const Ref<AudioOutput>& device) = 0;
    // All its mixes were dropped.
    virtual void outputDeviceConfigurationChangedAndStopped(const Ref<AudioOutput>& device) = 0;
    virtual void outputDeviceStoppedAbnormally(const Ref<AudioOutput>& device) = 0;
};

// A sound device that plays mixes, or the placeholder of one that is not there, which refuses everything.
class AudioOutput : public Object {
public:
    virtual QString name() const = 0;
    virtual QString displayName() const { return name(); }
    virtual QString deviceUID() const = 0;

    // Plays a mix on the channels that the map names, one for each of the mix's. The device reads the ring by the
    // clock's time.
    virtual AudioStatus connectMix(uint32_t, const QList<int>&, const AudioStreamDescription&,
                                   const std::shared_ptr<HYAudioRingBuffer>&, const std::shared_ptr<const MixClock>&) {
        return AudioBadArgument;
    }
    virtual AudioStatus disconnectMix(uint32_t, const QList<int>&) { return AudioBadArgument; }
    virtual bool audioStreamIsConnected() const { return false; }
    // The mixes have another rate, or begin anew.
    virtual AudioStatus reconnectWithStreamDescription(const AudioStreamDescription&) { return AudioBadArgument; }
    virtual void setDelegate(const Weak<HYAudioOutputDeviceDelegate>&) {}
    virtual void cleanup() {}
};

} // namespace vela
