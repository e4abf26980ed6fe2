#pragma once

#include "keys/HYTriggerEvent.h"
#include "rendering/compositions/HYProtocolRenderer.h"

namespace vela {

class HYVideoLayer;
class ValueUndoRecorder;
struct LayerDependencies;

// A variant: one complete set of values, sources and files for a layer's composition. The operator edits it and the
// preview draws it; while it is on air its layer follows every edit. Changed on the main thread, read from any.
class HYVideoLayerSetting : public HYProtocolRenderer {
public:
    explicit HYVideoLayerSetting(const Ref<HYVideoLayer>& layer, const std::optional<QVariantMap>& inputValues = {});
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

    // Its own name, else the one its composition gives it, else a numbered one. Observable by this name.
    QString name() const;
    // Undoable. An empty one takes the own name away.
    void setName(const QString& name);
    bool hasSettingNameOutput() const;
    // After a render, from any thread: takes over the name that the composition gives.
    void updateNameFallback();

    // Observable by these names.
    bool isLiveSetting() const;
    bool isEditSetting() const;
    void setIsLiveSetting(bool isLive);
    void toggleActiveState();
    Property<bool> isSettingPreviewed{this, "isSettingPreviewed"}; // set by the preview

    Property<NMHotkey> triggerHotKey{this, "triggerHotKey"}; // undoable; toggles the variant
    Property<qint64> triggerEvent{this, "triggerEvent"};     // a HYTriggerEventType
    bool performTriggerEvent(const HYTriggerEvent& event);

    // Undoable.
    bool setSource(const Ref<RenderedSource>& source, const QString& inputKey) override;
    QStringList inputKeysUsingSource(const RenderedSource& source) const;
    bool usesSource(const RenderedSource& source) const { return !inputKeysUsingSource(source).isEmpty(); }
    // No source lets anything shine through.
    bool areVideoInputsOpaque() const;

    bool renderAtTime(Canvas& canvas, double time, const RenderArguments& arguments = {}) override;

    // Makes undo steps of edits of values.
    const Ref<ValueUndoRecorder>& valueUndo() const { return valueUndo_; }
    // Which groups of the editor are folded; stored with the variant.
    Property<QVariantMap> cachedParameterViewUIState{this, "cachedParameterViewUIState"};

    QVariantMap dictionaryRepresentation(LayerDependencies* dependencies = nullptr) const;

protected:
    void setup() override;

private:
    Property<Weak<HYVideoLayer>> layer_{this, "layer"};
    Ref<ValueUndoRecorder> valueUndo_;
};

// Posted by a variant, on the main thread, while it is still in its layer's list.
inline const QString HYVideoLayerSettingWillBeRemovedNotification =
    QStringLiteral("HYVideoLayerSettingWillBeRemovedNotification");

} // namespace vela
