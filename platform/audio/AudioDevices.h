#pragma once

#include "platform/audio/AudioUnit.h"

#include <array>
#include <atomic>

namespace vela {

using AudioDeviceId = uint32_t; // 0: none. One for each UID while the program runs

struct AudioDeviceInfo {
    AudioDeviceId id = 0;
    QString uid, name;
    int inputChannels = 0, outputChannels = 0;
    double sampleRate = 0; // nominal
    uint32_t bufferFrames = 512, minimumBufferFrames = 16, maximumBufferFrames = 4096;
    uint32_t safetyOffset = 0;                    // frames
    std::array<int, 2> preferredStereoPair{1, 2}; // numbers from 1 on
    QString place;                                // folder of the hardware below /sys; may be empty
    bool isSilenced = false;                      // muted, or turned down to nothing, in the desktop's settings
    bool isEmptySocket = false;                   // nothing is plugged into it
    QByteArray serverName;                        // by which the sound server opens it
    std::array<bool, 2> isStuck{};                // in either direction: it is run, but has moved nothing for a while
    bool operator==(const AudioDeviceInfo&) const = default;
};

// Called by a device for each of its buffers, on its own thread. Inputs bring the samples, outputs want them.
using AudioDeviceProc =
    std::function<void(const AudioTimeStamp& time, uint32_t frames, const AudioBufferList& buffers)>;
// Whether there is enough to fill the next buffer of an output. Asked by its device, on its own thread, which waits
// while it has sound in store.
using AudioDeviceReadiness = std::function<bool()>;

// The sound devices of the machine, kept up to date. Safe from any thread but a rendering one. Two back ends fill it:
// PulseAudioDevices and SimulatedAudioDevices.
class AudioDevices {
public:
    enum Direction { Output, Input };
    enum Property {
        DeviceList,
        DefaultOutput,
        DefaultInput,
        IsAlive,
        HasChanged,
        SampleRate,
        BufferFrames,
        Obstacle // one of those that `obstacleOf` names
    };

    // The devices of the sound server. Without one there are none until it comes.
    static std::shared_ptr<AudioDevices> shared();
    // Puts others in place, for those who ask from now on; null goes back to the sound server.
    static void setShared(std::shared_ptr<AudioDevices> devices);
    virtual ~AudioDevices();

    // In the system's order.
    std::vector<AudioDeviceInfo> devices() const;
    std::optional<AudioDeviceInfo> device(AudioDeviceId id) const;
    std::optional<AudioDeviceInfo> deviceForUid(const QString& uid) const;
    AudioDeviceId defaultDevice(Direction direction) const;
    bool isAlive(AudioDeviceId id) const { return device(id).has_value(); }

    // How many frames the device moves at a time, brought into its range. One that runs may take it over when it starts
    // next.
    AudioStatus setBufferFrames(AudioDeviceId id, uint32_t frames);

    // Calls the handler after a change, on a thread of the back end; device 0 is the system with its list and defaults.
    // HasChanged tells of other channels.
    [[nodiscard]] Token observe(AudioDeviceId id, Property property, std::function<void()> handler);

    // Runs the device until the token goes, which waits for a call in progress. Buffers are planar floats at the
    // device's rate, one for each of its channels. A device that is unplugged stops calling; plugged in again it goes
    // on. When its rate changes it wants to be run anew.
    Result<Token> run(AudioDeviceId id, Direction direction, AudioDeviceProc proc, AudioDeviceReadiness isReady = {});

protected:
    AudioDevices();
    // Runs a device that is there and has channels in that direction.
    virtual Token begin(AudioDeviceId id, Direction direction, AudioDeviceProc proc, AudioDeviceReadiness isReady) = 0;
    // For back ends: the devices as they are now, without their ids, which are given here. Tells the observers.
    void setDevices(std::vector<AudioDeviceInfo> devices, const QString& defaultOutput, const QString& defaultInput);
    void setStuck(AudioDeviceId id, Direction direction, bool isStuck);

private:
    struct State;
    // Tells the observers of what `edit` changed.
    void change(const std::function<void(State&)>& edit);
    std::unique_ptr<State> state_;
};

// The UID that a device has here, for one that the system gives or a show has stored: a Bluetooth headset has two, the
// other one while its microphone is in use.
QString lastingUid(QString uid);

// Why nothing is heard of a device that is there; empty when all is well.
QString obstacleOf(const AudioDeviceInfo& device, AudioDevices::Direction direction);

} // namespace vela
