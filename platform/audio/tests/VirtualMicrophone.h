#pragma once

#include "platform/audio/PulseAudioDevices.h"
#include "platform/testing/SoundServer.h"
#include "platform/testing/Testing.h"
#include "platform/threads/PreciseTimer.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

namespace vela::testing {

// A microphone of a real sound server, "room.monitor", that hears what we make. Or one with a clock of its own, "desk",
// so many ppm fast; PipeWire's drops out.
class VirtualMicrophone {
public:
    // Writes so many frames, from a time on, for the left and the right; there is a stride between them.
    using Sound = std::function<void(int64_t time, uint32_t frames, float* left, float* right, int stride)>;

    VirtualMicrophone(SoundServer& server, const std::shared_ptr<PulseAudioDevices>& devices, double drift, Sound sound)
        : uid(drift ? "desk" : "room.monitor"), sound_(std::move(sound)) {
        const QString pipe = folder_.filePath("microphone");
        server.run(drift ? QStringList{"pactl", "load-module", "module-pipe-source", "source_name=desk", "file=" + pipe,
                                       "format=float32le", "rate=48000", "channels=2"}
                         : QStringList{"pactl", "load-module", "module-null-sink", "sink_name=room", "format=float32le",
                                       "rate=48000", "channels=2"});
        EXPECT_TRUE(spinUntil([&] { return devices->deviceForUid(uid).has_value(); }, 30000));
        drift ? feed(pipe, drift) : play(*devices);
    }
    ~VirtualMicrophone() {
        if (feeding_) feeding_->stopTimerSync();
        if (pipe_ >= 0) close(pipe_);
    }

    const QString uid;

private:
    void play(PulseAudioDevices& devices) {
        auto playing = devices.run(devices.deviceForUid("room")->id, AudioDevices::Output,
                                   [this](auto&, uint32_t frames, const AudioBufferList& list) {
                                       sound_(made_, frames, list[0].samples(), list[1].samples(), 1);
                                       made_ += frames;
                                   });
        playing_ = std::move(*playing);
    }
    void feed(const QString& pipe, double drift) {
        constexpr uint32_t frames = 240;
        pipe_ = open(pipe.toLocal8Bit().constData(), O_WRONLY);
        feeding_ = std::make_unique<HYPreciseTimer>(frames / 48000.0 / (1 + drift / 1e6), [this](uint64_t) {
            float samples[2 * frames];
            sound_(made_, frames, samples, samples + 1, 2);
            made_ += frames;
            if (write(pipe_, samples, sizeof samples) < 0) std::abort();
        });
        feeding_->startTimer();
    }

    const Sound sound_;
    const QTemporaryDir folder_{"/tmp/velaCastSound-XXXXXX"};
    int64_t made_ = 0;
    int pipe_ = -1;
    std::unique_ptr<HYPreciseTimer> feeding_;
    Token playing_;
};

} // namespace vela::testing
