#pragma once

#include "audio/AudioDevices.h"

namespace vela {

// Plays its input bus 0 on a sound device, or records from one.
//
// Output: the device's thread pulls the unit; what feeds bus 0 has the format of the input scope, at any rate. Input:
// for each device buffer the input callback is called without samples, and it then renders the unit's output bus 1 for
// as many frames. The unit asks the shared AudioDevices when its device is set.
class AudioDeviceUnit : public AudioUnit {
public:
    static std::shared_ptr<AudioDeviceUnit> create(AudioDevices::Direction direction);
    ~AudioDeviceUnit() override;

    AudioDevices::Direction direction() const;
    // AudioBadDevice when there is no such device. A running unit changes over.
    AudioStatus setDevice(AudioDeviceId id);
    AudioDeviceId device() const;

    // Output: entry d is the client channel that the device's channel d plays, -1 none. Input: entry j is the device's
    // channel that client channel j gets. Empty: each its own.
    AudioStatus setChannelMap(std::vector<int> map);
    std::vector<int> channelMap() const;

    // Output only. Its sound is resampled so that it keeps step with the host's clock however fast the device runs: the
    // client gives as many frames in an hour as its format says, and the latency stays. Off unless set.
    void setFollowsHostClock(bool follows);

    // Called on the device's thread when a buffer has come in.
    AudioStatus setDeviceInputCallback(AudioRenderCallback callback);

    AudioStatus start() override;
    AudioStatus stop() override;
    bool isRunning() const override;

protected:
    friend class AudioUnit;
    explicit AudioDeviceUnit(AudioDevices::Direction direction);
    std::unique_ptr<AudioKernel> makeKernel() override;

private:
    struct Device;
    std::unique_ptr<Device> device_;
};

} // namespace vela
