#pragma once

#include "extension/audiodriver/SoundServerModules.h"
#include "libs/virtualaudio/HYAudioSharedMemoryRingBufferClientInfo.h"

namespace vela {

class AudioRingReader;
class FileDescriptor;

// One virtual device as other programs see it in the sound server. What the application plays into an output device
// they can record. A capture device is a pair: they play into one, and the application records the other.
class ShownDevice {
public:
    ShownDevice(SoundServerModules& server, const HYAudioSharedMemoryRingBufferClient& client);
    ~ShownDevice();

    // Hands on what the application has stored since the last call. For output devices, every few milliseconds.
    void pass(AudioRingReader& ring);

private:
    void openPipe();
    void waitForListener();

    QByteArray pipePath_; // through which the sound server gets an output device's sound
    std::unique_ptr<FileDescriptor> pipe_;
    bool isHeard_ = false; // since it was last waited for
    Token modules_[2];
};

} // namespace vela
