#pragma once

#include "app/core/audio/core/HYAudioErrorReporter.h"
#include "app/core/audio/core/HYAudioLevelsQueue.h"
#include "app/core/audio/graph/MixClock.h"
#include "app/core/audio/graph/RealtimeMixOutput.h"
#include "platform/audio/AudioGraph.h"
#include "platform/audio/HYAudioRingBuffer.h"
#include "platform/threads/PreciseTimer.h"
#include "platform/threads/Published.h"
#include "platform/threads/RealtimeSignal.h"

namespace vela {

class EngineDrift;

// Counts who feeds mixes or reads them. While there is nobody, their thread rests: it renders all the same, but several
// buffers at a time. Safe from any thread but real-time ones.
class MixUsers {
public:
    // When it returns, all that is due has been rendered: a new user finds the mixes as if they had never rested.
    void add() { change(1); }
    void remove() { change(-1); }
    bool areThere() const { return count_ > 0; }
    // The timer that renders from now on, or null.
    void setTimer(HYPreciseTimer* timer);

private:
    void change(int by);

    std::mutex mutex_; // held until a rest has ended, so that nobody comes before that
    std::atomic<int> count_{0};
    HYPreciseTimer* timer_ = nullptr;
};

// Renders all mixes on a real-time thread of its own, at the pace of the host's clock: as many buffers as are due, so
// that none is lost when the thread was held up. Each mix is measured, muted, and stored for those who fetch it.
class MixRenderer {
public:
    using Ring = std::shared_ptr<HYAudioRingBuffer>;

    // A mix as the thread knows it. Used by the thread alone, but for `muteRequested`.
    struct Mix {
        Mix(uint32_t id, AudioGraph::Node node, Ring ring, double sampleRate, uint32_t bufferFrames, bool isMuted);
        const uint32_t id;
        const AudioGraph::Node node; // whose output 0 is the mix
        const Ring ring;
        std::atomic<bool> muteRequested;
        bool isMuted;
        AudioLevelMeter meter;
    };
    struct Settings {
        std::shared_ptr<const AudioGraph> graph;
        double sampleRate;
        uint32_t bufferFrames;
        std::shared_ptr<EngineDrift> drift; // may be null
    };

    // `fellBehind` is called on the queue when the thread was held up for long and has caught up, at most twice a
    // second: with the seconds that it lasted and those that it may.
    MixRenderer(const Ref<HYAudioErrorReporter>& reporter, const Queue& queue,
                std::function<void(double elapsed, double allowed)> fellBehind);
    ~MixRenderer();

    void start(const Settings& settings);
    // When it returns the thread has ended.
    void stop();
    bool isRunning() const { return timer_ != nullptr; }

    // When these return the thread uses nothing of what was there before.
    void setMixes(std::vector<std::shared_ptr<Mix>> mixes);
    void setOutputs(std::vector<std::shared_ptr<RealtimeMixOutput>> outputs);

    // Waits until a buffer has been rendered from start to end, as the volumes are now. Returns at once when stopped.
    void waitForRender() const;

    const std::shared_ptr<MixClock>& clock() const { return clock_; }
    // To be told of whoever comes, before it does. The outputs are counted here.
    const std::shared_ptr<MixUsers>& users() const { return users_; }
    // In dB; none before the first render.
    std::optional<HYAudioLevels> levels(uint32_t mix) const;

private:
    struct Work {
        std::vector<std::shared_ptr<Mix>> mixes;
        std::vector<std::shared_ptr<RealtimeMixOutput>> outputs;
    };
    void publish();
    void tick(uint64_t due);
    void renderBuffer();
    void renderMix(Mix& mix, const Work& work, std::span<HYAudioLevels> levels);
    void mute(Mix& mix);

    const Ref<HYAudioErrorReporter> reporter_;
    const uint64_t writer_;
    const std::shared_ptr<MixClock> clock_ = std::make_shared<MixClock>();
    const std::shared_ptr<MixUsers> users_ = std::make_shared<MixUsers>();
    HYAudioLevelsQueue levels_;
    mutable std::mutex levelsMutex_; // of those who read them

    std::mutex workMutex_;
    Work work_;
    Published<Work> published_{std::make_unique<Work>()};

    // The thread's alone while it runs.
    Settings settings_{};
    OwnedAudioBufferList buffers_;
    AudioTimeStamp time_;
    uint64_t startedAt_ = 0; // the host time of sample time 0
    double lastTick_ = 0, nextComplaint_ = 0;
    double untoldFor_ = 0; // s that it was held up, and has not yet complained of
    std::atomic<uint64_t> renderCount_{0};
    std::atomic<double> heldUpFor_{0}, allowed_{0};
    RealtimeSignal fellBehind_;
    std::unique_ptr<HYPreciseTimer> timer_;
};

} // namespace vela
