#pragma once

#include "app/core/audio/devices/MixPlayout.h"
#include "app/core/audio/devices/OutputRouting.h"
#include "app/core/audio/outputs/AudioOutput.h"
#include "platform/audio/AudioDeviceUnit.h"

#include <map>

namespace vela {

// Plays mixes of the engine on a sound device. Several may share it; each has its own channels. The device pulls the
// mixes at the pace of its own clock, and is led by a little so that it stays right behind the engine. When the device
// was away for a while it plays on.
class HYAudioOutputDevice : public AudioOutput {
public:
    using ChannelMap = OutputRouting::ChannelMap;

    // Null when the system has no such device.
    static Ref<HYAudioOutputDevice> deviceWithUID(const QString& deviceUID);
    explicit HYAudioOutputDevice(const AudioDeviceInfo& info);
    ~HYAudioOutputDevice() override;

    AudioDeviceId deviceID() const { return deviceID_; }
    // Told on a queue of the device's own.
    void setDelegate(const Weak<HYAudioOutputDeviceDelegate>& delegate) override;

    // Plays the mix on the channels of the map, which has one entry for each of its channels. A mix that plays already
    // plays on these as well. AudioBadArgument when they are taken, AudioNoConnection when the device is gone.
    AudioStatus connectMix(uint32_t mix, const ChannelMap& map, const AudioStreamDescription& format,
                           const MixPlayout::Ring& ring, const std::shared_ptr<const MixClock>& clock) override;
    // Takes the mix off these channels; off the device when it has no others.
    AudioStatus disconnectMix(uint32_t mix, const ChannelMap& map) override;
    // Builds everything anew, with the engine's new format if there is one.
    AudioStatus reconnect();
    AudioStatus reconnectWithStreamDescription(const AudioStreamDescription& format) override;
    // Whether every channel of the map exists and is free.
    bool validateChannelMap(const ChannelMap& map) const;
    // Lets all mixes go and listens to nothing any more.
    void cleanup() override;
    void logInformation() const override;

    QString name() const override;
    QString deviceUID() const override { return deviceUID_; }
    int channelCount() const override;
    QList<int> connectedOutputChannels() const override;
    ChannelMap preferredChannelMap() const override;
    float volume() const override { return volume_; }
    void setVolume(float volume) override;
    void setChannelVolume(const QList<int>& channels, float volume) override;
    bool toggleMute() override;
    QList<uint32_t> inputMixes() const override;
    Result<ChannelMap> channelMapForMix(uint32_t mix) const override;
    Result<void> setChannelMap(const ChannelMap& map, const ChannelMap& oldMap, uint32_t mix) override;

    bool audioStreamIsConnected() const override { return isPlaying_(); }

    // The slot that each channel of the device plays.
    QList<int> outputChannelMap() const;

protected:
    void setup() override;

private:
    using Rings = std::map<uint32_t, MixPlayout::Ring>;
    // What plays: mixes -> matrix -> device.
    struct Chain {
        std::shared_ptr<MixPlayout> playout;
        std::shared_ptr<AudioUnit> matrix;
        std::shared_ptr<AudioDeviceUnit> output;
    };

    // Runs `edit` under the lock, and tells observers afterwards whether the device plays.
    template <typename Edit> auto change(Edit&& edit);

    // As a playout wants them.
    static std::vector<MixPlayout::Ring> inOrder(const OutputRouting& routing, const Rings& rings);

    // All of these under the lock.
    // Without interrupting the mixes that stay.
    AudioStatus play(const OutputRouting& routing, const Rings& rings, double sampleRate);
    AudioStatus rebuild(const OutputRouting& routing, const Rings& rings, double sampleRate);
    AudioStatus createMatrixMixer(Chain& chain, const OutputRouting& routing, uint32_t channels, double sampleRate);
    AudioStatus startAudioUnit(Chain& chain, const OutputRouting& routing, uint32_t channels, double sampleRate);
    void fadeOut(); // lets go of what plays; cut off, it would click
    void disconnect();
    void disconnectAndClearResources();
    void setOutputChannelMap(const OutputRouting& routing);

    Token observeDevice(AudioDevices::Property property, void (HYAudioOutputDevice::*handler)());
    void noteObstacle();
    void deviceChanged();
    void devicePlaysAnew();
    void notifyDelegate(void (HYAudioOutputDeviceDelegate::*call)(const Ref<AudioOutput>&));

    const std::shared_ptr<AudioDevices> devices_;
    const AudioDeviceId deviceID_;
    const QString deviceUID_;
    const Queue queue_;
    std::atomic<float> volume_{1};
    Property<bool> isPlaying_{this, "audioStreamIsConnected", false};

    mutable std::mutex connectionLock_; // guards the rest; delegates are called outside
    QString name_;
    Weak<HYAudioOutputDeviceDelegate> delegate_;
    OutputRouting routing_;
    std::vector<float> channelVolumes_;
    Rings rings_;
    std::shared_ptr<const MixClock> clock_;
    double sampleRate_ = 0; // the engine's
    Chain chain_;
    std::vector<Token> observations_;
};

// Posted on the main queue with the device as sender.
inline const QString HYAudioOutputDeviceChannelMapChangedNotification =
    QStringLiteral("HYAudioOutputDeviceChannelMapChangedNotification");

} // namespace vela
