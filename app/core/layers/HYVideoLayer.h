#pragma once

#include "app/base/uikit/concurrency/HYRecursiveLock.h"
#include "app/base/uikit/values/HYAudioMeterValues.h"
#include "app/base/uikit/values/SeenState.h"
#include "app/core/interfaces/AudioLayer.h"
#include "app/core/layers/HYVideoLayerSetting.h"
#include "app/core/layers/RenderTimeRecord.h"
#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "platform/composition/OutsideCalls.h"
#include "platform/object/ListController.h"

namespace vela {

class FadingSound;
class HYLayerTemplate;
class LayerStack;
class Show;
class Troubles;

// One entry of a show's stack: a template's composition with an ordered list of variants, of which at most one is on
// air. The program draws the layer itself, whose inputs then carry the values of that variant. Changed on the main
// thread (or by whoever reads the show, before it is shown), read from any.
class HYVideoLayer : public HYProtocolRenderer, public AudioLayer {
public:
    using Setting = Ref<HYVideoLayerSetting>;

    HYVideoLayer(const Ref<Show>& show, const Ref<HYLayerTemplate>& layerTemplate, bool createInitialSetting = true);
    // Null when the template is missing or no variant can be made.
    static Ref<HYVideoLayer> withDictionaryRepresentation(const Ref<Show>& show, const QVariantMap& dictionary);
    // Lets go of variants, sources and sound. Nothing is drawn from then on.
    void cleanup() override;

    Ref<Show> document() const { return show_.lock(); }
    Ref<HYLayerTemplate> layerTemplate() const;
    // The stack that holds the layer and records its undo; null while it is in none.
    Ref<LayerStack> stack() const { return stack_().lock(); }
    void setStack(const Ref<LayerStack>& stack) { stack_ = stack; }
    void setCreator(HYSourceOfCreation creator) override;
    QString description() const override;

    Property<QString> identifier{this, "identifier"};
    Property<QString> name{this, "name"};                               // undoable
    Property<QString> backgroundColorName{this, "backgroundColorName"}; // empty for none
    Property<bool> isExpanded{this, "isExpanded", true};
    Property<Ref<Troubles>> troubles{this, "troubles"}; // only read; "app/base/shell/events/Troubles.h"

    // ---- Variants. The controller's selection is the variant that is edited.
    Property<Ref<ListController>> settingsController{this, "settingsController", make<ListController>()};
    mutable HYRecursiveLock settingsManipulationLock; // held while the list is changed or stored; reading needs none
    QList<Setting> settings() const;
    Setting settingWithIdentifier(const QString& identifier) const;
    Computed<Setting> editSetting{this,
                                  "editSetting",
                                  {"settingsController.selectionIndexes", "settingsController.arrangedObjects"},
                                  [this] { return settingsController->selected<HYVideoLayerSetting>(); }};
    bool canAddSetting() const;
    Computed<bool> canRemoveEditSetting{this, "canRemoveEditSetting", {"settingsController.arrangedObjects"}, [this] {
                                            return settingsController->arrangedObjects.size() > 1;
                                        }};
    // All undoable. Adding appends a copy and answers it; the last variant is never removed. `editedNow` names the
    // variant that is edited from then on. Without it, that is one that has come or moved, or a neighbour if the
    // edited one has gone.
    Setting addSetting() { return addLayerSetting(editSetting()); }
    Setting addLayerSetting(const Setting& original);
    void removeEditSetting();
    void removeLayerSetting(const Setting& setting); // only tests call it
    void insertSettings(const QMap<int, Setting>& settingsByIndex, const QString& editedNow = {});
    void insertDriedSettings(const QMap<int, QVariantMap>& dictionariesByIndex, const QString& editedNow = {});
    void removeSettings(const QList<int>& indexes, const QString& editedNow = {});
    // `newIndex` is the place of a drop, counted before the variant is taken out.
    void rearrangeSettings(int oldIndex, int newIndex, const QString& editedNow = {});
    QList<Setting> layerSettingsUsingSource(const RenderedSource& source) const;
    // For variants: the number for the next default name, and that an input has changed, which the program follows.
    unsigned incrementalSettingIndex() { return ++settingCount_; }
    void layerSettingDidChangeValue(const HYVideoLayerSetting& setting, const QString& inputKey);
    void layerSettingDidChangeSource(const HYVideoLayerSetting& setting, const QString& inputKey);

    // ---- On air. Only the layer writes these two: Off, Live or LiveShutdown. Going off does not wait for a frame,
    // so other threads may find no variant beside any state.
    Property<HYLiveState> liveState{this, "liveState", HYLiveState::Off};
    Property<Setting> liveSetting{this, "liveSetting"};
    // Undoable. Null takes the layer off, after its out-animation unless `doneSignal`; a variant on its way out comes
    // back. It waits neither for a frame nor for the first picture of a source: `isWaiting` tells that the change has
    // still to come. Of requests that have to wait, the last one counts.
    void changeLiveSetting(const Setting& setting, bool doneSignal = false);
    // The variant that is on air to stay, or about to be.
    Setting requestedSetting() const;
    // The variant that goes on air when nobody names one: the edited one, or one that is still on its way out.
    Setting settingToTurnOn() const;
    void shutdownForced(bool forced) { changeLiveSetting(nullptr, forced); }
    // The user has pressed a switch of the layer at that time, in the host's seconds: it goes on or off, whichever is
    // the opposite of what they saw.
    void toggleActiveState(double pressedAt = hostSeconds());
    // For a press: the variant that they saw on air to stay. Only to be compared.
    const HYVideoLayerSetting* settingSeenByPress(double pressedAt) { return seenSetting_.press(pressedAt); }
    // From the program thread, after a render: the composition has ended. Void if the layer goes on anew meanwhile.
    void doneSignalReceived();
    void layerWillBeRemoved();
    // What was asked for has still to come, because the program or a source needs a moment.
    Property<bool> isWaiting{this, "isWaiting"};
    // For LiveSwitches, in this order: under the state lock, if a variant comes, and without any lock.
    void takeRequest(Notices& notices);
    void didTakeRequest();

    // ---- Triggers
    Property<NMHotkey> trigger{this, "trigger"};         // undoable; toggles the layer
    Property<qint64> triggerEvent{this, "triggerEvent"}; // a HYTriggerEventType
    Property<QMap<QString, NMHotkey>> inputTriggers{this, "inputTriggers"};
    // Whether a variant or the layer has acted on it.
    bool performTriggerEvent(const HYTriggerEvent& event);

    // ---- For the engines. A variant goes on air, with these flags, under the state lock: whoever holds that from
    // reading them to the end of the render draws no half switched layer.
    using HYProtocolRenderer::renderAtTime;
    bool renderAtTime(Canvas& canvas, double time, double frameDuration,
                      const RenderArguments& arguments = {}) override;
    std::atomic<bool> reset = false, switched = false; // first frame on air, and of another variant
    // Whether its composition may call addresses on air: not one that came with the show, not while the layer is on air
    // only because it was stored so, and none while one of them is held back.
    bool mayCallAddresses() const;
    OutsideCalls::Report callReport; // tells the troubles which of them failed; never changed
    // What the composition does in the block may call addresses, if it may. Any thread.
    void performWithCalls(const std::function<void()>& block) const;
    // From the program thread: the layer went off without a last frame, and what it began has still to end.
    void endCalls();
    // Whether its composition may start the show: not if it came with it and was stored on air, or opening would do so.
    bool mayStartShow() const;
    std::atomic<bool> isOpaque = false, isCompositionInitialized = false;
    Property<bool> isObscured{this, "isObscured"};
    void setIsObscured(bool obscured) { // tells observers only of a change
        if (isObscured() != obscured) isObscured = obscured;
    }
    // What the program gave the layer, for the preview of its variants. Missing shared values are invalid.
    Property<PixelBufferRef> lastLayersBelowImage{this, "lastLayersBelowImage"};
    Property<QVariantMap> sharedValuesFromLayersBelow{this, "sharedValuesFromLayersBelow"};
    RenderTimeRecord renderTimes;
    // Seconds that the composition says are left, -1 for none. Observers are called on the program thread.
    bool canHaveCounter() const { return canHaveCounter_; }
    Property<double> liveAdjustedCounter{this, "liveAdjustedCounter", -1};

    // ---- Sound
    Property<float> userControlVolume{this, "userControlVolume", 1}; // undoable
    Property<float> compositionVolume{this, "compositionVolume", 1};
    Property<float> audioPan{this, "audioPan", 0.5f};
    bool canHaveAudio() const { return !audioInputKey_.isEmpty(); }
    const QString& inputKeyForVideoSourceProvidingAudio() const { return audioInputKey_; }
    // The source on that input, heard or not.
    Property<Ref<Object>> associatedAudioSource{this, "associatedAudioSource"};
    HYAudioMeterValues levelMeterValues() const;
    HYAudioMeterValues levelMeterValuesForMix(quint32 mixID) const;
    AudioState audioState() const override;
    void setUserControlVolume(float volume) override { userControlVolume = volume; }
    Ref<HYAudioSource> connectedAudioSource() const override;
    // What a change of variant has taken from the inputs and still shows or plays. Under the state lock.
    QList<Ref<RenderedSource>> leavingSources() const;
    // With the volume at which that source is heard: a change of variant fades from one to another.
    AudioState audioStateOfSource(const QString& identifier) const;

    // ---- Storing. Keys that were read and mean nothing here are written back.
    QVariantMap dictionaryRepresentation() const;
    // Off air, with new identifiers.
    Ref<HYVideoLayer> layerWithDuplicatedSettings() const;

protected:
    void setup() override;
    void inputDidChange(const QString& key, const InputContent& before) override;

private:
    void observeOwnProperties();
    void restoreSettings(const QVariantList& dictionaries);
    void restoreTriggers(const QVariantMap& dictionary);
    QString identifierOfEditSetting() const;
    void edit(const QString& settingIdentifier); // if it is there
    void registerUndo(std::function<void(HYVideoLayer&)> action, const char* actionName = nullptr);
    void didChangeList(const QString& editedBefore, const QString& editedNow,
                       std::function<void(HYVideoLayer&, const QString& edited)> wayBack, const char* actionName);
    void postLayerChangeNotification(const QString& key);

    void request(const Setting& setting, bool endsAtOnce);
    void turnOn(const Setting& setting, Notices& notices);
    void takeOff(bool atOnce, Notices& notices);
    void turnOff();
    bool handleKeyEquivalent(const HYTriggerEvent& event);
    void updateHeldBackCalls();
    void tellOfHeldBackCalls() const;

    void takeOverOutputs(HYVideoLayerSetting& live);
    void takeOverSourceShares();
    void updateConnectedAudioSources();
    void followSourceShares();
    void updateAssociatedAudioSource();

    const Weak<Show> show_;
    const bool createsInitialSetting_;
    Property<Weak<LayerStack>> stack_{this, "stack"};
    Property<Ref<Object>> connectedAudioSource_{this, "connectedAudioSource"};
    QList<Ref<FadingSound>> fadingSounds_; // the main thread's; it changes them with the state locked, for the program
    Property<QVariantMap> sourceShares_{this, "sourceShares"}; // by identifier; empty until the composition tells them
    // Settled before anybody sees the layer.
    QString audioInputKey_;
    bool canHaveCounter_ = false;
    QVariantMap restoredFrom_;
    QMap<int, QVariant> unmadeSettings_; // by their place in the stored list
    std::vector<Token> tokens_;

    std::atomic<unsigned> settingCount_ = 0;
    std::atomic<bool> isCleanedUp_ = false;
    // What was asked for last, until the program can follow.
    struct Request {
        Setting setting;
        bool endsAtOnce = false;
    };
    mutable BriefLock requestMutex_;
    std::optional<Request> request_;
    SeenState<const HYVideoLayerSetting*> seenSetting_{nullptr}; // what was requested; the main thread's
    // Counts the variants that went on air, and names the one that was drawn last.
    std::atomic<unsigned> appearance_ = 0, renderedAppearance_ = 0;
    unsigned restoredAppearance_ = 0; // settled before anybody sees the layer
    std::atomic<bool> areCallsHeldBack_ = false;
};

// Posted by a layer, on the main thread, while it is still in its stack.
inline const QString HYVideoLayerWillBeRemovedNotification = QStringLiteral("HYVideoLayerWillBeRemovedNotification");

} // namespace vela
