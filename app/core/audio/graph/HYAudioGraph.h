#pragma once

#include "app/base/uikit/values/HYAudioMeterValues.h"
#include "app/core/audio/core/HYAudioErrorReporter.h"
#include "app/core/audio/core/HYAudioLevels.h"
#include "app/core/audio/graph/MixClock.h"
#include "app/core/audio/graph/MixerMatrix.h"
#include "app/core/interfaces/HYAudioSource.h"
#include "platform/audio/AudioGraph.h"
#include "platform/frames/AudioFormat.h"

#include <QVariantMap>

namespace vela {

class EngineOutputs;
class EngineDrift;
class EngineVirtualDevices;
class HYAudioInputSubgraph;
class HYAudioMixConfiguration;
struct HYAudioRingBuffer;
class MixRenderer;
class ListController;
class Mixes;
class RealtimeMixOutput;
class SourceConnections;

// The audio engine of one show. Mixes every source's sound into up to 128 mixes and keeps the last ten seconds of each
// for those who play, record or send it. Mix 0 is the program mix and always there.
//
// Safe from any thread but real-time ones. What is changed is in force when the call returns. Changes of the wiring run
// on the configuration queue, one after the other; it never waits for the main thread.
class HYAudioGraph : public Object {
public:
    // What the engine needs of its show.
    struct Context {
        int uniqueIdentifier = 0;
        double sampleRate = 48000;
        Ref<ListController> layersController; // in stack order, AudioLayers among them
        std::shared_ptr<EngineDrift> drift;   // told how the engine's clock compares to the host's; may be null
    };
    explicit HYAudioGraph(const Context& context);
    ~HYAudioGraph() override;

    // Frames that are rendered at a time, as the preferences offer them.
    static QList<int> supportedBufferSizes() { return {512, 256, 128, 64}; }
    uint32_t bufferFrameSize() const { return bufferFrameSize_; }
    void setBufferFrameSize(int frames); // other than 1 to 4096 is 512
    double sampleRate() const { return sampleRate_; }
    void adjustSampleRate(double rate);
    // Stereo floats, as consumers get them and as they are mixed.
    AudioStreamDescription streamBasicDescription() const;
    AudioStreamDescription internalStreamBasicDescription() const;
    // Names the document in the identifiers of its mixes.
    QString contextIdentifier() const;
    void updateContextIdentifier(int uniqueIdentifier);

    // Builds all units anew. Sources and mixes stay, the mixes' time begins at 0 again.
    void rebuildAudiograph();
    bool isRunning() const;
    // Ends the engine: it is silent for good.
    void cleanup();
    // While a document is read, mixes don't look at its layers.
    void suspressAudioGraphUpdates();
    void resumeAudioGraphUpdates();
    // Writes the wiring and the output devices to standard error.
    void logInformation() const;

    // The sources that are mixed.
    SourceConnections& sources() const { return *sources_; }

    // Mixes. Null when all 128 are in use.
    Ref<HYAudioMixConfiguration> createMix();
    Ref<HYAudioMixConfiguration> createMixMinusSources(const QList<Ref<HYAudioSource>>& sources);
    // False for the program mix and for one that is not of this engine.
    bool destroyMixConfiguration(const Ref<HYAudioMixConfiguration>& configuration);
    QList<uint32_t> activeMixes() const;
    uint32_t availableMixes() const; // how many can still be made
    Ref<HYAudioMixConfiguration> configurationForMix(uint32_t mix) const;
    uint32_t masterMixID() const { return 0; }
    Ref<HYAudioMixConfiguration> masterMixConfiguration() const { return configurationForMix(masterMixID()); }
    // Null when there is none with that identifier.
    Ref<HYAudioMixConfiguration> configurationForIdentifier(const QString& identifier) const;
    // The program mix when there is none with that identifier.
    uint32_t mixConfigurationIDForIdentifier(const QString& identifier) const; // only tests call it
    bool allowsDeletion(uint32_t mix) const { return mix != masterMixID(); }
    bool allowsRenaming(uint32_t mix) const { return mix != masterMixID(); }
    std::shared_ptr<AudioUnit> dynamicsUnitForMix(uint32_t mix) const;
    QVariantMap dictionaryRepresentation() const;
    void restoreFromDictionaryRepresentation(const QVariantMap& record);

    // Told by the mixes. No source: all of them.
    void mixConfigurationChangedForSource(const Ref<HYAudioMixConfiguration>& configuration,
                                          const Ref<HYAudioSource>& source);
    void outputVolumeChangedForMixConfiguration(const Ref<HYAudioMixConfiguration>& configuration);
    void muteChangedForMixConfiguration(const Ref<HYAudioMixConfiguration>& configuration);

    // Levels
    HYAudioMeterValues levelMeterAverageForSource(const Ref<HYAudioSource>& source, uint32_t mix, uint64_t tap) const;
    HYAudioMeterValues outputLevelsAverageForMix(uint32_t mix) const;

    // Reading mixes. Null for a mix that is not there. Who holds a ring may read it for as long as wanted; when its mix
    // ends it gets no more sound, and a later mix never uses it.
    std::shared_ptr<HYAudioRingBuffer> ringBufferForMix(uint32_t mix) const;
    std::shared_ptr<const MixClock> mixClock() const;
    // See MixFetch.
    int32_t fillAudioBufferList(const AudioBufferList& list, const AudioStreamDescription* format, uint32_t mix,
                                uint64_t recordingStartHostTime, uint64_t sampleOffset, uint32_t sampleCount,
                                double maxFetchTime) const;
    // Counts who reads mixes.
    bool startRecording();
    void stopRecording();
    bool isRecordingAudio() const { return recordingCounter_ > 0; }
    // The sound devices that play mixes.
    const Ref<EngineOutputs>& outputs() const { return outputs_; }
    // The virtual ones that publish them.
    const Ref<EngineVirtualDevices>& virtualDevices() const { return virtualDevices_; }
    // Names the outputs to which the real-time thread itself hands mixes. When it returns, no earlier one is called.
    void setRealtimeOutputs(std::vector<std::shared_ptr<RealtimeMixOutput>> outputs);

    // For subgraphs and the engine's own parts.
    std::shared_ptr<AudioGraph> audioGraph() const;
    AudioGraph::Node mixerNode() const { return mixerNode_; }
    MixerMatrix& matrix() { return matrix_; }
    const Queue& subgraphConfigurationQueue() const { return configurationQueue_; }
    const Ref<HYAudioErrorReporter>& audioGraphErrorReporter() const { return errorReporter_; }
    // Sets the gains that the sources of a subgraph have in all mixes, or all gains of one mix.
    void updateMixVolumesForSubgraph(const Ref<HYAudioSubgraph>& subgraph);
    void updateMixVolumesForConfiguration(const Ref<HYAudioMixConfiguration>& configuration);

protected:
    void setup() override;

private:
    void rebuild();
    void buildGraph();
    void stopRendering();
    void disposeGraph();
    void updateMixVolumes(const std::vector<Ref<HYAudioSubgraph>>& subgraphs,
                          const std::vector<Ref<HYAudioMixConfiguration>>& configurations);
    void restoreOldMasterMix(const QVariantMap& record);
    void post(const QString& notification) const;

    const Ref<ListController> layersController_;
    const std::shared_ptr<EngineDrift> drift_;
    const Queue configurationQueue_;
    const Ref<HYAudioErrorReporter> errorReporter_;
    std::atomic<double> sampleRate_;
    std::atomic<uint32_t> bufferFrameSize_{512};
    std::atomic<int> recordingCounter_{0};
    std::atomic<bool> suspressUpdates_{false}, cleanedUp_{false};

    mutable std::mutex mutex_; // guards the next two
    QString contextIdentifier_;
    std::shared_ptr<AudioGraph> graph_;
    std::atomic<AudioGraph::Node> mixerNode_{0};
    MixerMatrix matrix_;

    std::mutex gainsMutex_; // who works out gains writes them before anyone else does
    std::unique_ptr<MixRenderer> renderer_;
    std::unique_ptr<Mixes> mixes_;
    std::unique_ptr<SourceConnections> sources_;
    Ref<EngineOutputs> outputs_;
    Ref<EngineVirtualDevices> virtualDevices_;
    std::vector<Token> observations_;
};

// Posted on the main queue with the engine as sender.
inline const QString HYAudioGraphMixWasAddedNotification = QStringLiteral("HYAudioGraphMixWasAddedNotification");
inline const QString HYAudioGraphMixWasRemovedNotification = QStringLiteral("HYAudioGraphMixWasRemovedNotification");
// Posted by the preferences, with the frames under "HYAudioGraphNewFrameBufferSize".
inline const QString HYAudioGraphNotificationFrameBufferSizeChanged =
    QStringLiteral("HYAudioGraphNotificationFrameBufferSizeChanged");

} // namespace vela
