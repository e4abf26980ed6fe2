#pragma once

#include "platform/audio/AudioDevices.h"

namespace vela {

// Sound devices that are not there but behave as if: they drift, change their rate, are plugged in and out. Time only
// passes when told, so an hour takes seconds; or it passes by itself.
class SimulatedAudioDevices : public AudioDevices {
public:
    SimulatedAudioDevices();
    ~SimulatedAudioDevices() override;

    // Makes the device, or brings it back. The first output and the first input become the defaults. The id of `info`
    // is not looked at.
    AudioDeviceId plugIn(const AudioDeviceInfo& info);
    void unplug(AudioDeviceId id);
    void setDefaultDevice(Direction direction, AudioDeviceId id);
    void setSampleRate(AudioDeviceId id, double rate);
    using AudioDevices::setStuck;
    // How much faster than its nominal rate the device runs, in parts per million.
    void setDrift(AudioDeviceId id, double partsPerMillion);
    // What the device's input hears, or who listens to its output; silence and nobody unless set.
    void setSignal(AudioDeviceId id, Direction direction, AudioDeviceProc signal);

    // Lets time pass and calls all running devices in the order of their buffers, on the calling thread.
    void advance(double seconds);
    // From now on time passes by itself, on a thread of its own.
    void runInRealTime();
    // The host time as the devices see it; their time stamps carry it.
    uint64_t now() const;

protected:
    Token begin(AudioDeviceId id, Direction direction, AudioDeviceProc proc, AudioDeviceReadiness isReady) override;

private:
    struct Machine;
    // Shows these devices; a default that is not among them gives way to the first that can take its place.
    void show(std::vector<AudioDeviceInfo> devices, AudioDeviceId defaultOutput, AudioDeviceId defaultInput);
    std::optional<AudioDeviceInfo> nextDue(uint64_t end);
    void callDevice(const AudioDeviceInfo& info);
    std::shared_ptr<Machine> machine_;
};

} // namespace vela
