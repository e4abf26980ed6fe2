#pragma once

#include "app/core/audio/inputs/InputPlayout.h"
#include "platform/audio/AudioDeviceUnit.h"

#include <QList>
#include <cmath>

namespace vela {

class AudioGraph;
class HYAudioGraph;

// Keeps all channels that a device captures, and plays them into an engine at the speed at which the device really
// runs. All who hear some of them share it: what was captured at one moment is then heard at one moment, however late
// it came. A sound device is recorded, on the device's own thread; others, which have no id, push their sound.
class DeviceCapture {
public:
    // The one that feeds the engine already, while the device is still as it was, or else a new one. Null when the
    // device can't be opened. It ends when nobody holds it any more.
    static std::shared_ptr<DeviceCapture> of(const HYAudioGraph& engine, const AudioDeviceInfo& device);
    DeviceCapture(const HYAudioGraph& engine, const AudioDeviceInfo& device);
    // As much time as so many frames are at 48 kHz; at higher rates no more frames than these.
    static uint32_t framesAt(double rate, uint32_t usualFrames);
    bool feeds(const HYAudioGraph& engine, const AudioDeviceInfo& device) const;

    // Stores what the device has pushed. All who hear it bring each buffer, and the first one counts. On the device's
    // thread, one buffer at a time.
    void push(const SampleBufferRef& buffer);
    // Fills each buffer with the channel of the device that is named in its place, or with silence when there is none.
    // Channels that the device has lacked so far are its last one.
    // Who asks first for a time has it rendered, and the others get the same. The engine's rendering thread.
    AudioStatus render(const QList<int>& channels, uint32_t& flags, const AudioTimeStamp& time, uint32_t frames,
                       const AudioBufferList& buffers);
    // The device could not be read, and is not asked again.
    bool hasFailed() const { return hasFailed_; }

private:
    AudioStatus open(double engineRate);
    AudioStatus record();
    // The device's thread.
    AudioStatus store(const AudioTimeStamp& time, uint32_t frames);

    const std::weak_ptr<AudioGraph> graph_;
    const AudioDeviceInfo device_;
    const Ref<HYAudioErrorReporter> reporter_;
    const uint64_t writer_;
    std::atomic<bool> hasFailed_{false};
    InputPlayout playout_;

    OwnedAudioBufferList recorded_; // this and the next are the device's thread's alone
    SampleBufferRef pushed_;
    std::atomic<uint32_t> channels_; // that the device has had; the others are not played

    const OwnedAudioBufferList played_; // this and the next four are the rendering thread's alone
    double playedTime_ = NAN;           // sample time
    uint32_t playedChannels_ = 0;
    uint32_t playedFlags_ = 0;
    AudioStatus playedStatus_ = AudioOk;

    const std::shared_ptr<AudioUnit> varispeed_;
    std::shared_ptr<AudioDeviceUnit> unit_; // last: its thread uses the others
};

} // namespace vela
