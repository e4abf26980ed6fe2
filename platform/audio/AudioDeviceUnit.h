#pragma once

#include "platform/audio/AudioDevices.h"

namespace vela {

// Parameters of an output: its volume, 0 to 1, and how fast it reads its client, 0.5 to 2 times as fast as that one's
// rate says. The client may set the speed while it is rendered; it holds from the next time on.
constexpr uint32_t AudioDeviceVolume = 0, AudioDeviceSpeed = 1;

// Plays its input bus 0 on a sound device, or records from one. It takes the device from AudioDevices::shared().
//
// Output: the device's thread renders the unit. What feeds bus 0 has the format of that bus, at any rate. Input: for
// each of its buffers the device's thread calls the device input callback, without samples; that renders the unit's
// output bus 1, whose format has the device's rate, for as many frames.
class AudioDeviceUnit : public AudioUnit {
public:
    static std::shared_ptr<AudioDeviceUnit> create(AudioDevices::Direction direction);
    ~AudioDeviceUnit() override;

    AudioDevices::Direction direction() const;
    // Takes over the device's channels and rate, as they are now. AudioBadDevice when it is not there. A running unit
    // goes on with the new device.
    AudioStatus setDevice(AudioDeviceId id);
    AudioDeviceId device() const;

    // Output: entry d is the client channel that the device's channel d plays, -1 none. Input: entry j is the device's
    // channel that client channel j gets. Empty: each its own, and an output's only channel plays all of them.
    AudioStatus setChannelMap(std::vector<int> map);
    std::vector<int> channelMap() const;
    // Output: how loud each of the device's channels is, to 1; those beyond the list are at 1.
    AudioStatus setChannelVolumes(std::vector<float> volumes);

    // Output: whether what feeds bus 0 has enough for the next buffer. Holds from the next start on.
    void setReadiness(AudioDeviceReadiness isReady);
    AudioStatus setDeviceInputCallback(AudioRenderCallback callback);

    AudioStatus start() override;
    AudioStatus stop() override;
    bool isRunning() const override;

    struct Device;

protected:
    explicit AudioDeviceUnit(AudioDevices::Direction direction);
    std::unique_ptr<AudioKernel> makeKernel(const AudioKernelSetup& setup) override;

private:
    const std::shared_ptr<Device> device_;
};

} // namespace vela
