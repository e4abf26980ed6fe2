#pragma once

#include "audio/AudioDevices.h"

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
    // How much faster than its nominal rate the device runs, in parts per million.
    void setDrift(AudioDeviceId id, double partsPerMillion);
    // What an input hears and an output plays; silence and nobody unless set. Called on the device's thread.
    void setSignal(AudioDeviceId id, AudioDeviceProc proc);

    // Lets time pass and calls all running devices in the order of their buffers, on the calling thread.
    void advance(double seconds);
    // From now on time passes by itself, on a thread of its own.
    void runInRealTime();
    // The host time as the devices see it; their time stamps carry it.
    uint64_t now() const;

    AudioStatus setBufferFrames(AudioDeviceId id, uint32_t frames) override;
    Result<Token> run(AudioDeviceId id, Direction direction, AudioDeviceProc proc) override;

private:
    struct Machine;
    std::shared_ptr<Machine> machine_;
};

} // namespace vela
