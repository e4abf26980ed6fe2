#pragma once

#include "platform/audio/AudioDevices.h"

namespace vela {

// The name that our own virtual device with that UID has at the server: letters that are not for names become "_".
QByteArray pulseDeviceName(QByteArray uid);

// The devices of the sound server: PulseAudio, or PipeWire in its place. While the server is away there are none, and
// those who run a device go on when both are back.
class PulseAudioDevices : public AudioDevices {
public:
    // The server that the system names, or another one.
    explicit PulseAudioDevices(const QString& server = {});
    ~PulseAudioDevices() override;

protected:
    Token begin(AudioDeviceId id, Direction direction, AudioDeviceProc proc, AudioDeviceReadiness isReady) override;

private:
    class Connection;
    struct Runners;
    // Starts the devices that should run and do not, as far as they are there.
    void reviveStreams();
    // Tells which devices should run and don't move anything.
    void findStuckDevices();

    const QByteArray server_;
    const std::shared_ptr<Runners> runners_;
    std::unique_ptr<Connection> connection_;
};

} // namespace vela
