#pragma once

#include "app/core/audio/inputs/HYAudioInputSubgraph.h"
#include "app/core/audio/inputs/InputPlayout.h"
#include "app/core/interfaces/HYAudioDataProvider.h"

namespace vela {

// Plays the buffers that a source pushes, their first two channels. The provider must keep its format's rate; when that
// changes, the engine puts a new subgraph in place. Stamped sound comes ahead of time.
class HYDeviceAudioSourceGenericSubgraph : public HYAudioInputSubgraph, public HYAudioDataProviderDelegate {
public:
    HYDeviceAudioSourceGenericSubgraph(HYAudioGraph& graph, const Ref<HYAudioDataProvider>& provider);
    static Ref<HYDeviceAudioSourceGenericSubgraph> forStampedSound(HYAudioGraph& graph,
                                                                   const Ref<HYAudioDataProvider>& provider);

    // On the provider's thread, one buffer at a time.
    void providerDidOutputAudioSampleBuffer(HYAudioDataProvider& provider, const SampleBufferRef& buffer) override;
    AudioStatus removeFromMasterGraph() override;

    // While paused it keeps what is stored and plays silence.
    void setIsPaused(bool paused) { playout_->isPaused = paused; }

    uint32_t availablePrefetchAudioSampleSize() const override;
    uint32_t prefetchedAudioSamples() const override;
    // Positive infinity while nothing is played, zero before the first sound of all.
    MediaTime currentPlaybackTimeWithSampleReferenceCount(int64_t count) const override;
    int64_t framesStored() const { return framesStored_; }

protected:
    struct Kind {
        uint32_t expectedFrameBufferSize = 1024;
        uint32_t safetyOffset = InputPlayout::LiveSafetyOffset; // 0 for sound that is not live
        const char* writerDescription = "GEN-VarispeedRenderProc";
        bool isStamped = false; // each buffer says when it is to be heard
    };
    // Goes on with the playout of an input that has been removed, if there is one.
    HYDeviceAudioSourceGenericSubgraph(HYAudioGraph& graph, const Ref<HYAudioDataProvider>& provider, const Kind& kind,
                                       const HYDeviceAudioSourceGenericSubgraph* before = nullptr);
    void setup() override;

private:
    bool adoptSampleRate(double rate);
    AudioStatus setInputSampleRate(double rate);

    const Weak<HYAudioDataProvider> provider_;
    const bool isStamped_;
    const std::shared_ptr<InputPlayout> playout_; // shared with the callback
    std::atomic<double> inputSampleRate_{0};      // 0 until the mixer knows it
    std::atomic<int64_t> framesStored_{0};
};

} // namespace vela
