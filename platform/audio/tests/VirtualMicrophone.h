#pragma once

#include "platform/audio/PulseAudioDevices.h"
#include "platform/testing/SoundServer.h"
#include "platform/testing/Testing.h"

#include <gtest/gtest.h>

namespace vela::testing {

// A microphone of a real sound server that hears what we make.
class VirtualMicrophone {
public:
    // Writes so many frames, from a time on.
    using Sound = std::function<void(int64_t time, uint32_t frames, float* left, float* right)>;

    VirtualMicrophone(SoundServer& server, const std::shared_ptr<PulseAudioDevices>& devices, Sound sound)
        : sound_(std::move(sound)) {
        server.run({"pactl", "load-module", "module-null-sink", "sink_name=room", "format=float32le", "rate=48000",
                    "channels=2"});
        EXPECT_TRUE(spinUntil([&] { return devices->deviceForUid(uid).has_value(); }, 30000));
        auto playing = devices->run(devices->deviceForUid("room")->id, AudioDevices::Output,
                                    [this](auto&, uint32_t frames, const AudioBufferList& list) {
                                        sound_(made_, frames, list[0].samples(), list[1].samples());
                                        made_ += frames;
                                    });
        playing_ = std::move(*playing);
    }

    const QString uid = "room.monitor";

private:
    const Sound sound_;
    int64_t made_ = 0;
    Token playing_;
};

} // namespace vela::testing
