#pragma once

#include "app/base/shell/events/Troubles.h"
#include "app/core/audio/mixes/HYAudioMixConfigurationLayerRepresentation.h"
#include "platform/audio/AudioUnit.h"
#include "platform/object/WeakList.h"

#include <QSet>
#include <map>

class QWidget;

namespace vela {

class HYAudioGraph;
class HYAudioMixConfiguration;
class HYAudioSource;
class ListController;

constexpr uint32_t HYAudioNoMix = 0xFFFFFFFF;

// What a mix is for. The names are stored.
enum class ConfigurationType { MasterMix = 0, CustomMix = 1, MixMinus = 2, SoloSource = 3, Undefined = 4, None = 5 };
ConfigurationType configurationTypeForString(const QString& name); // nobody calls it yet
QString stringForConfigurationType(ConfigurationType type);

class HYAudioMixConfigurationDelegate {
public:
    enum Change { MuteChanged = 0, SoloChanged = 1, VolumeChanged = 2, LayerAdded = 3, LayerRemoved = 4 };
    virtual ~HYAudioMixConfigurationDelegate() = default;
    // On a queue of the configuration's own.
    virtual void audioMixConfiguration(const Ref<HYAudioMixConfiguration>& configuration, const Ref<AudioLayer>& layer,
                                       Change change) = 0;
};

// One mix of the engine: its output, what it leaves out or plays alone, and how each layer is heard in it. What is
// changed here is heard when the call returns. Made and ended by the engine.
class HYAudioMixConfiguration : public Object {
public:
    using Row = HYAudioMixConfigurationLayerRepresentation;

    HYAudioMixConfiguration(const Ref<HYAudioGraph>& audioEngine, const Ref<ListController>& layersController,
                            uint32_t mixID);

    // The bus of the mixer; HYAudioNoMix once the mix is gone.
    Property<uint32_t> mixID;
    // Names the mix for good, also when another one takes its bus.
    Property<QString> identifier;
    Property<QString> title;
    Computed<QString> titleIncludingMuted{this, "titleIncludingMuted", {"title", "mute"}, [this] {
                                              return mute() ? title() + QStringLiteral(" (muted)") : title();
                                          }};
    Property<bool> isPersisted{this, "isPersisted"}; // stored with the show, and offered in menus
    Property<bool> mute{this, "mute"};
    Property<double> outputVolume{this, "outputVolume", 1.0};
    Property<bool> followsMasterMixOutputVolume{this, "followsMasterMixOutputVolume"};
    // Rows keep the volumes that the layers have themselves.
    Property<bool> followsMasterMixLayerVolumes{this, "followsMasterMixLayerVolumes", true};
    Property<Ref<Troubles>> troubles{this, "troubles", make<Troubles>()};
    Property<bool> soloActive{this, "soloActive"}; // some layer is soloed
    // One for each layer that can have sound, in the order of the layers.
    ListProperty<Ref<Row>> layerRepresentations{this, "layerRepresentations"};

    bool isPublic() const { return isPersisted(); }
    bool isMasterMixConfiguration() const;

    // Sources that this mix leaves out.
    void addMinusSource(const Ref<HYAudioSource>& source);
    void removeMinusSource(const Ref<HYAudioSource>& source); // only tests call it
    QSet<QString> minusSourceIdentifiers() const;
    // Plays this source alone, at its gain, and silence when it is gone; null: all of them.
    void setSoloSource(const Ref<HYAudioSource>& source);
    Ref<HYAudioSource> soloSource() const;

    // The source's gain in this mix.
    float effectiveVolumeForSource(const Ref<HYAudioSource>& source) const {
        return effectiveVolumeForSources({source});
    }
    // That of an input which these share: as loud as the loudest, also while a layer changes from one to another.
    float effectiveVolumeForSources(const std::vector<Ref<HYAudioSource>>& sources) const;

    Ref<AudioLayer> layerForRepresentation(const Ref<Row>& row) const;
    // Null also for a layer of another show, which may have the same identifier.
    Ref<Row> representationForLayer(const Ref<AudioLayer>& layer) const;

    // Held weakly.
    void addDelegate(const Ref<HYAudioMixConfigurationDelegate>& delegate) { delegates_.add(delegate); }
    void removeDelegate(const HYAudioMixConfigurationDelegate* delegate) { delegates_.remove(delegate); }

    Computed<bool> dynamicsEffectIsEnabled{this, "dynamicsEffectIsEnabled", {}, [this] { return hasDynamics(); }};
    void setDynamicsEffectIsEnabled(bool enabled);
    // A view of the compressor's parameters; null without one. Main thread.
    QWidget* dynamicsEffectViewWithSize(const QSize& size) const;

    // A copy of that layer is about to come, and is to be heard like it.
    void layerWillBeCopied(const QString& identifier, const QString& copyIdentifier);

    QVariantMap dictionaryRepresentation() const;
    // All but the mix's ID, which it was made with.
    void restoreFromDictionaryRepresentation(const QVariantMap& record);
    QString description() const override;

    // For the engine. While updates are suppressed the layers are not looked at.
    void setSuspressUpdates(bool suppress) { suspressUpdates_ = suppress; }
    void updateLayers();
    void cleanup();

protected:
    void setup() override;

private:
    using Rows = std::map<QString, Ref<Row>>; // by layer
    void observeRow(const Ref<Row>& row);
    void layerChanged(const Ref<Object>& layer);
    void updateVolume(const Ref<Row>& row);
    void exchangeVolumes(bool areOfProgram);
    void updateSoloActive();
    void restoreRows();
    void tellEngine(const Ref<HYAudioSource>& source);
    void notifyDelegates(const Ref<AudioLayer>& layer, HYAudioMixConfigurationDelegate::Change change);
    std::shared_ptr<AudioUnit> dynamicsUnit() const;
    bool hasDynamics() const;
    Ref<Row> rowFor(const QString& layerIdentifier) const;
    // The source's gain now, and what it would be if no layer was changing from or to it.
    std::pair<float, float> volumesOfSource(const Ref<HYAudioSource>& source) const;

    const Weak<HYAudioGraph> audioEngine_;
    const Ref<ListController> layersController_;
    const Queue delegateQueue_;
    WeakList<HYAudioMixConfigurationDelegate> delegates_;
    std::atomic<bool> suspressUpdates_{false}, cleanedUp_{false};
    std::vector<Token> observations_;

    // Held while rows come and go. Their first observations come back here.
    mutable std::recursive_mutex rowsMutex_;
    std::map<QString, QVariantMap> awaitedRows_;            // of layers that never came; they are stored, too
    std::map<QString, QVariantMap> removedRows_;            // of layers that may come back
    std::map<QString, std::vector<Token>> rowObservations_; // by layer, as the next
    std::map<QString, double> ownVolumes_;                  // while the rows have those of the program

    mutable std::mutex stateMutex_; // guards what follows; nothing is called under it
    std::shared_ptr<const Rows> rows_ = std::make_shared<Rows>();
    QSet<QString> minusSources_;
    Weak<HYAudioSource> soloSource_;
    bool isSolo_ = false;
};

// Posted on the main queue with the configuration as sender.
inline const QString HYAudioMixConfigurationTitleChangedNotification =
    QStringLiteral("HYAudioMixConfigurationTitleChangedNotification");
inline const QString HYAudioMixConfigurationMuteChangedNotification =
    QStringLiteral("HYAudioMixConfigurationMuteChangedNotification");

} // namespace vela
