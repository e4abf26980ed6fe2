#include "app/core/audio/inputs/HYDeviceAudioSourceGenericSubgraph.h"

#include "app/core/audio/graph/AudioLog.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/units/HYAudioUnit.h"

namespace vela {

namespace {

constexpr uint32_t Channels = 2;

} // namespace

HYDeviceAudioSourceGenericSubgraph::HYDeviceAudioSourceGenericSubgraph(HYAudioGraph& graph,
                                                                       const Ref<HYAudioDataProvider>& provider)
    : HYDeviceAudioSourceGenericSubgraph(graph, provider, Kind()) {}

HYDeviceAudioSourceGenericSubgraph::HYDeviceAudioSourceGenericSubgraph(HYAudioGraph& graph,
                                                                       const Ref<HYAudioDataProvider>& provider,
                                                                       const Kind& kind,
                                                                       const HYDeviceAudioSourceGenericSubgraph* before)
    : HYAudioInputSubgraph(graph),
      provider_(provider),
      isStamped_(kind.isStamped),
      playout_(before
                   ? before->playout_
                   : std::make_shared<InputPlayout>(
                         Channels * sizeof(float) * size_t(kind.expectedFrameBufferSize * Channels * 15 * 1.15),
                         kind.safetyOffset, kind.isStamped, graph.audioGraphErrorReporter(), kind.writerDescription)) {
    varispeed().setInputCallback(
        0, [playout = playout_, unit = &varispeed()](uint32_t& flags, const AudioTimeStamp& time, uint32_t,
                                                     uint32_t frames, const AudioBufferList& buffers) {
            return playout->render(*unit, flags, time, frames, buffers);
        });
    if (!before || before->inputSampleRate_ == 0) return;
    framesStored_ = before->framesStored_.load();
    inputSampleRate_ = before->inputSampleRate_.load();
    setInputSampleRate(inputSampleRate_);
}

Ref<HYDeviceAudioSourceGenericSubgraph>
HYDeviceAudioSourceGenericSubgraph::forStampedSound(HYAudioGraph& graph, const Ref<HYAudioDataProvider>& provider) {
    struct Stamped : HYDeviceAudioSourceGenericSubgraph {
        Stamped(HYAudioGraph& graph, const Ref<HYAudioDataProvider>& provider)
            : HYDeviceAudioSourceGenericSubgraph(graph, provider, {.safetyOffset = 0, .isStamped = true}) {}
    };
    return make<Stamped>(graph, provider);
}

void HYDeviceAudioSourceGenericSubgraph::setup() {
    HYAudioInputSubgraph::setup();
    if (const auto provider = provider_.lock()) provider->addAudioDelegate(refOf(this));
}

AudioStatus HYDeviceAudioSourceGenericSubgraph::removeFromMasterGraph() {
    if (const auto provider = provider_.lock()) provider->removeAudioDelegate(this);
    return HYAudioInputSubgraph::removeFromMasterGraph();
}

// Buffers

void HYDeviceAudioSourceGenericSubgraph::providerDidOutputAudioSampleBuffer(HYAudioDataProvider&,
                                                                            const SampleBufferRef& buffer) {
    if (resetRequested() || !buffer || buffer->mediaType() != MediaType::Audio) return;
    if (!adoptSampleRate(buffer->format->audio.sampleRate)) return;
    framesStored_ += playout_->store(*buffer, isStamped_ ? buffer->presentationTime().seconds() * inputSampleRate_
                                                         : double(framesStored_));
}

bool HYDeviceAudioSourceGenericSubgraph::adoptSampleRate(double rate) {
    if (rate == inputSampleRate_) return true;
    if (inputSampleRate_ > 0) {
        velaLog(LogAudio, 3, QStringLiteral("Restarting %1 because its sample rate changed.").arg(description()));
        requestReset();
        return false;
    }
    velaLog(LogAudio, 3, QStringLiteral("Reconfiguring samplerate for input: %1").arg(description()));
    if (setInputSampleRate(rate)) return false;
    inputSampleRate_ = rate;
    return true;
}

AudioStatus HYDeviceAudioSourceGenericSubgraph::setInputSampleRate(double rate) {
    playout_->setSampleRate(rate);
    return logAudioError(HYAudioUnitSetSampleRate(varispeed(), AudioScope::Input, 0, rate),
                         "ERROR while setting sampling rate to varispeed unit: %1");
}

// Prefetching

uint32_t HYDeviceAudioSourceGenericSubgraph::availablePrefetchAudioSampleSize() const {
    return playout_->buffer.freeFrames(Channels);
}

uint32_t HYDeviceAudioSourceGenericSubgraph::prefetchedAudioSamples() const {
    return playout_->buffer.storedFrames();
}

MediaTime HYDeviceAudioSourceGenericSubgraph::currentPlaybackTimeWithSampleReferenceCount(int64_t count) const {
    const int64_t played = playout_->framesPlayed();
    // What the provider delivered before this subgraph came was played by another.
    if (inputSampleRate_ == 0 || played <= 0)
        return count > framesStored_ ? MediaTime::positiveInfinity() : MediaTime::zero();
    if (played == playout_->framesPlayedAtRenderStart()) return MediaTime::positiveInfinity();
    return MediaTime::fromSeconds(double(played + count - framesStored_) / inputSampleRate_);
}

} // namespace vela
