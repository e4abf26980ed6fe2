#pragma once

#include "extension/audiodriver/SoundServerModules.h"
#include "libs/virtualaudio/HYAudioSharedMemoryRingBufferClientInfo.h"

#include <chrono>

namespace vela {

class AudioRingReader;
class FileDescriptor;
class PipeWireSource;

// One virtual device as other programs see it in the sound server. What the application plays into an output device
// they can record. A capture device is a pair: they play into one, and the application records the other.
class ShownDevice {
public:
    ShownDevice(SoundServerModules& server, HYAudioSharedMemoryRingBufferClient client);
    ~ShownDevice();

    // Hands on what the application has stored since the last call. For output devices, every few milliseconds, with
    // one ring that outlives this.
    void pass(AudioRingReader& ring);
    // Whether somebody records what is passed, or did a moment ago.
    bool isHeard() const;

private:
    using Clock = std::chrono::steady_clock;
    void keepSource(AudioRingReader& ring);
    void openPipe();
    void waitForListener();

    const SoundServerModules& server_;
    HYAudioSharedMemoryRingBufferClient client_;
    std::unique_ptr<PipeWireSource> source_; // an output device in PipeWire
    Clock::time_point nextTrial_, lastHeard_, silentFrom_;
    QByteArray pipePath_; // through which PulseAudio gets an output device's sound
    std::unique_ptr<FileDescriptor> pipe_;
    bool isHeard_ = false; // since it was last waited for
    Token modules_[2];
};

} // namespace vela
