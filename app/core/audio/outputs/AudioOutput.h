#pragma once

#include "platform/audio/AudioBufferList.h"
#include "platform/frames/AudioFormat.h"
#include "platform/object/Property.h"

#include <QStringList>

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

// A sound device that plays mixes, or the placeholder of one that is not there, which refuses everything. Its channels
// are numbered from 0.
class AudioOutput : public Object {
public:
    virtual QString name() const = 0;
    virtual QString displayName() const { return name(); }
    virtual QString deviceUID() const = 0;
    Property<bool> deviceIsConnected{this, "deviceIsConnected", false}; // present in the system
    Property<QString> obstacle{this, "obstacle"};                       // why it is silent although it is there

    virtual int channelCount() const { return 0; }
    QStringList outputChannels() const; // for the user
    virtual QList<int> connectedOutputChannels() const { return {}; }
    QList<int> unconnectedOutputChannels() const; // only tests call it
    // The channels for a stereo mix; empty when the device names none.
    virtual QList<int> preferredChannelMap() const { return {}; }

    virtual float volume() const { return 0; } // to 1
    virtual void setVolume(float) {}
    // How loud these of its channels are, also before a mix plays there. To 1.
    virtual void setChannelVolume(const QList<int>& /*channels*/, float) {}
    // True when it is silent afterwards.
    virtual bool toggleMute() { return false; }

    // Plays a mix on the channels that the map names, one for each of the mix's. The device reads the ring by the
    // clock's time.
    virtual AudioStatus connectMix(uint32_t, const QList<int>&, const AudioStreamDescription&,
                                   const std::shared_ptr<HYAudioRingBuffer>&, const std::shared_ptr<const MixClock>&) {
        return AudioBadArgument;
    }
    virtual AudioStatus disconnectMix(uint32_t, const QList<int>&) { return AudioBadArgument; }
    virtual QList<uint32_t> inputMixes() const { return {}; }
    bool isConnectedToMix(uint32_t mix) const { return inputMixes().contains(mix); }
    // Errors are HYAudioOutputDeviceErrors.
    virtual Result<QList<int>> channelMapForMix(uint32_t mix) const;
    // The mix gives up the channels of the old map and takes those of the new one that are free.
    virtual Result<void> setChannelMap(const QList<int>& map, const QList<int>& oldMap, uint32_t mix);

    virtual bool audioStreamIsConnected() const { return false; }
    // The mixes have another rate, or begin anew.
    virtual AudioStatus reconnectWithStreamDescription(const AudioStreamDescription&) { return AudioBadArgument; }
    virtual void setDelegate(const Weak<HYAudioOutputDeviceDelegate>&) {}
    virtual void cleanup() {}
    // Writes what it does to standard error.
    virtual void logInformation() const;

    QString description() const override;
};

} // namespace vela
