#pragma once

#include "app/base/keys/HYTriggerEvent.h"
#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "app/core/show/Reach.h"
#include "app/core/sources/base/InputUndo.h"
#include "platform/threads/HostClock.h"

namespace vela {

class HYVideoLayer;

// A variant: one complete set of values, sources and files for a layer's composition. The operator edits it and the
// preview draws it; while it is on air its layer follows every edit. Changed on the main thread, read from any.
class HYVideoLayerSetting : public HYProtocolRenderer {
public:
    // Without any source. One of the next three is what is mostly wanted.
    explicit HYVideoLayerSetting(const Ref<HYVideoLayer>& layer);
    // With the default sources, or the first one that fits where the composition asks for that.
    static Ref<HYVideoLayerSetting> withDefaults(const Ref<HYVideoLayer>& layer);
    // Null when the dictionary has no values.
    static Ref<HYVideoLayerSetting> withDictionaryRepresentation(const Ref<HYVideoLayer>& layer,
                                                                 const QVariantMap& dictionary);
    // For the same layer, not yet in its list. Triggers are not copied.
    Ref<HYVideoLayerSetting> copy() const;
    void settingWillBeRemoved();
    // Nothing is drawn from then on.
    void cleanup() override;

    // Null after `cleanup`.
    Ref<HYVideoLayer> layer() const { return layer_().lock(); }
    Property<QString> identifier{this, "identifier"};
    QString description() const override;

    // The variant's own name, else the one its composition gives it, else a numbered one. Observed and set by this key.
    QString name() const;
    // Undoable. An empty one takes the own name away.
    void setName(const QString& name);
    bool hasSettingNameOutput() const;
    // Takes over the name that the composition gives. `drawn` is the variant or, while that is on air, its layer: what
    // the audience sees has the say. From any thread.
    void updateNameFallback(const HYRenderer& drawn);

    Computed<bool> isLiveSetting{this, "isLiveSetting", {"layer.liveSetting"}, [this] { return isLive(); }};
    Computed<bool> isEditSetting{this, "isEditSetting", {"layer.editSetting"}, [this] { return isEdited(); }};
    void setIsLiveSetting(bool isLive);
    void toggleActiveState(double pressedAt = hostSeconds());      // as that of the layer
    Property<bool> isSettingPreviewed{this, "isSettingPreviewed"}; // set by the preview

    Property<NMHotkey> triggerHotKey{this, "triggerHotKey"}; // undoable; toggles the variant
    Property<qint64> triggerEvent{this, "triggerEvent"};     // a HYTriggerEventType
    bool performTriggerEvent(const HYTriggerEvent& event);

    // Whether the operator gives it a value: it is not hidden, and takes neither a source nor a signal.
    bool isPlainInput(const QString& inputKey) const;
    // A layer whose sound is chosen apart from its pictures begins with the first source that has any, as soon as that
    // is known.
    void setInput(const InputContent& content, const QString& inputKey) override;
    bool usesSource(const RenderedSource& source) const { return !inputKeysUsingSource(&source).isEmpty(); }
    // No source lets anything shine through.
    bool areVideoInputsOpaque() const;

    using HYProtocolRenderer::renderAtTime;
    bool renderAtTime(Canvas& canvas, double time, double frameDuration,
                      const RenderArguments& arguments = {}) override;

    // The addresses that its composition may call, as far as its values have them; none for most compositions.
    QList<Reach> calls() const;
    QList<Reach> callsIn(const QVariantMap& inputValues) const; // once it has these

    // Hears of all edits, but for those of values before the first render.
    InputUndo inputUndo{[this] { return place(); }, 200};
    // Which groups of the editor are folded; stored with the variant.
    Property<QVariantMap> cachedParameterViewUIState{this, "cachedParameterViewUIState"};

    QVariantMap dictionaryRepresentation() const;

    // For what is in a layer of a show; all else is not recorded.
    void registerUndo(std::function<void(HYVideoLayerSetting&)> action, const char* actionName) const;

    bool hasKey(const QString& key) const override;
    QVariant valueForUndefinedKey(const QString& key) const override;
    bool setValueForUndefinedKey(const QString& key, const QVariant& value) override;
    QStringList keyPathsAffecting(const QString& key) const override;

protected:
    void inputDidChange(const QString& key, const InputContent& before) override;
    void needsRender() override;
    void setup() override;

private:
    bool isLive() const;
    bool isEdited() const;
    bool isRequested() const;
    QString nameWithoutOwn() const;
    InputUndo::Place place() const;
    void observeEditors(const Ref<HYQCPatchProxy>& proxy);
    QString emptySoundInput() const;
    // Has the program follow, and undo.
    void tellOfChange(const QString& key, const InputContent& before);
    void setConstantProtocolInputs();
    void autoSelectSourceIfNeeded();

    Property<Weak<HYVideoLayer>> layer_{this, "layer"};
    Property<QString> ownName_{this, "ownName"}, nameFallback_{this, "nameFallback"};
    mutable std::atomic<unsigned> defaultNumber_ = 0; // drawn when a name is first needed
    std::atomic<bool> isCleanedUp_ = false;
    // Settled before anybody sees the variant.
    QVariantMap restoredFrom_;
    Token hotKeyToken_, proxyToken_, soundObservation_;
    std::vector<Token> inputTokens_; // exchanged under the state lock
};

// Whether a moment of the show switches on or off what has that trigger; none when it leaves it alone.
std::optional<bool> showTriggerSwitches(qint64 trigger, const HYTriggerEvent& event);

// Posted by a variant, on the main thread, while it is still in its layer's list.
inline const QString HYVideoLayerSettingWillBeRemovedNotification =
    QStringLiteral("HYVideoLayerSettingWillBeRemovedNotification");

} // namespace vela
