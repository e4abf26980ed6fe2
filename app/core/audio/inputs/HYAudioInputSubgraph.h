#pragma once

#include "app/core/audio/inputs/HYAudioSubgraph.h"
#include "app/core/audio/inputs/InputPlayout.h"
#include "app/core/audio/inputs/UnitMeter.h"
#include "platform/threads/RealtimeSignal.h"

#include <QList>

namespace vela {

class HYAudioGraph;
class HYDeviceAudioSourceEffectsSubgraph;

// The base of all inputs. A producer stores sound in the playout's buffer, on a thread of its own; a unit that changes
// speed and rate plays it into the mixer, on the engine's real-time thread. Effects may stand behind it.
class HYAudioInputSubgraph : public HYAudioSubgraph {
public:
    struct Kind {
        uint32_t expectedFrameBufferSize = 1024;
        uint32_t safetyOffset = 2 * 1024; // frames; 0 for sound that is not live
        const char* writerDescription = "GEN-VarispeedRenderProc";
        size_t bufferBytes = 0; // 0: about 17 expected buffers
        bool isStamped = false; // each buffer says when it is to be heard
    };

    // Puts effects behind the input. AudioBadArgument when there are some already.
    AudioStatus attachSubgraph(const Ref<HYDeviceAudioSourceEffectsSubgraph>& effects);
    Ref<HYDeviceAudioSourceEffectsSubgraph> effectsSubgraph() const { return effects_; }

    // Which channels of the input are played.
    virtual AudioStatus mapChannels(const QList<int>& map) = 0;
    virtual QList<int> channelMap() const = 0;
    // The device that feeds it, by its identifier; empty for other inputs. Sources of one device and map share it.
    virtual QString deviceIdentifier() const { return {}; }

    // While paused it keeps what is stored and plays silence.
    void setIsPaused(bool paused) { playout_->isPaused = paused; }
    bool isPaused() const { return playout_->isPaused; }

    // Asks the engine, once, to put a new subgraph in place of this one. Producers stop delivering from then on. From
    // any thread, also real-time ones.
    void requestReset();
    bool resetRequested() const { return resetRequested_; }

    AudioGraph::Node lastNode() const override;
    // Takes the effects along.
    AudioStatus removeFromMasterGraph() override;
    QVariantMap subgraphSettingsDictionaryRepresentation() const override;
    void configureSubgraphWithSettings(const QVariantMap& settings) override;
    std::optional<HYAudioLevels> audioLevelsAtTapPosition(uint64_t tap) const override;

protected:
    // Goes on with the playout of an input that has been removed, if there is one.
    HYAudioInputSubgraph(HYAudioGraph& graph, const Kind& kind, const HYAudioInputSubgraph* before = nullptr);
    void setup() override;

    // The rate of what the producer stores.
    AudioStatus setInputSampleRate(double rate);
    const Kind& kind() const { return kind_; }
    InputPlayout& playout() const { return *playout_; }
    Ref<HYAudioGraph> output() const { return output_.lock(); }

private:
    std::unique_ptr<UnitMeter> makeMeter(AudioUnit& unit) const;

    const Kind kind_;
    const Weak<HYAudioGraph> output_;
    const std::shared_ptr<AudioGraph> graph_;
    const double sampleRate_;
    const uint32_t bufferFrames_;
    const Ref<HYAudioErrorReporter> reporter_;
    const uint64_t writer_;
    const std::shared_ptr<InputPlayout> playout_; // shared with the callback
    AudioGraph::Node varispeedNode_ = 0;
    std::shared_ptr<AudioUnit> varispeed_;
    Ref<HYDeviceAudioSourceEffectsSubgraph> effects_;

    mutable std::mutex metersMutex_;
    std::unique_ptr<UnitMeter> inputMeter_, effectsMeter_;

    std::atomic<bool> resetRequested_{false};
    std::unique_ptr<RealtimeSignal> reset_;
};

} // namespace vela
