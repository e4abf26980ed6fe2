#include "app/core/layers/ValueUndoRecorder.h"

#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/rendering/compositions/HYQCPatchProxy.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/show/Show.h"
#include "app/core/undo/HYUndoManager.h"
#include "platform/data/Bundle.h"
#include "platform/threads/Log.h"
#include "platform/threads/ThreadChecks.h"

namespace vela {

void ValueUndoRecorder::setup() {
    proxyToken_ =
        setting_.lock()->patchProxy.observe(this, [this](const Ref<HYQCPatchProxy>& proxy) { observeInputs(proxy); });
}

void ValueUndoRecorder::observeInputs(const Ref<HYQCPatchProxy>& proxy) {
    inputTokens_.clear();
    const auto setting = setting_.lock();
    if (!proxy || !setting) return;
    for (const QString& key : setting->ports().visibleInputKeys)
        if (setting->isPlainInput(key))
            inputTokens_.push_back(proxy->observe(this, key, Old | New,
                                                  [this, key](const Change& change) { inputDidChange(key, change); }));
}

void ValueUndoRecorder::inputDidChange(const QString& key, const Change& change) {
    const auto setting = setting_.lock();
    const auto layer = setting ? setting->layer() : nullptr;
    if (!layer) return;
    velaLog(LogUndo, 4, QStringLiteral("patchProxy.%1 observed change").arg(key));
    layer->layerSettingDidChangeValue(*setting, key);
    if (!ChangesFromElsewhere::areHere()) setting->inputDidChange(); // an editor writes past the variant
    const bool isRecorded = !begun_.contains(key) && !unrecorded_.contains(key) &&
                            !key.startsWith(HYCompositionParameterPrefixHiddenInputsGroup);
    if (isRecorded && change.oldValue.isValid() && change.newValue.isValid()) didEdit(*layer, key, change.oldValue);
}

void ValueUndoRecorder::didEdit(HYVideoLayer& layer, const QString& key, const QVariant& before) {
    const auto setting = setting_.lock();
    const auto stack = layer.stack();
    const auto show = layer.document();
    if (!stack || !show || !layer.settings().contains(setting)) return;
    const auto exchange = [stack = Weak<LayerStack>(stack), layerID = layer.identifier(),
                           settingID = setting->identifier()](const QString& thing, const QVariant& value) {
        const auto owner = stack.lock();
        const auto layer = owner ? owner->layerForIdentifier(layerID) : nullptr;
        const auto found = layer ? layer->settingWithIdentifier(settingID) : nullptr;
        if (!found) return value;
        const QString key = thing.sliced(settingID.size() + 1);
        const QVariant had = found->valueForInputKey(key);
        found->valueUndo()->withoutRecording(key, [&] { found->setValue(value, key); });
        return had;
    };
    steps_.didEdit(show->undo, setting->identifier() + '/' + key, before, exchange,
                   Bundle::main().localizedString("UndoActionSettingValueChange", {}, "Layers"));
}

void ValueUndoRecorder::withoutRecording(const QString& key, const Block& edit) {
    requireMainThread();
    const bool isOutermost = !unrecorded_.contains(key);
    unrecorded_.insert(key);
    edit();
    if (isOutermost) unrecorded_.remove(key);
}

bool ValueUndoRecorder::beginStep(const QString& key) {
    requireMainThread();
    const auto setting = setting_.lock();
    const QVariant value = setting ? setting->valueForInputKey(key) : QVariant();
    if (!value.isValid() || begun_.contains(key)) return false;
    begun_.insert(key, value);
    velaLog(LogUndo, 3,
            QStringLiteral("beginning undo group for key path patchProxy.%1, old value is %2")
                .arg(key, isSecretInputKey(key) ? QStringLiteral("(not shown)") : value.toString()));
    return true;
}

void ValueUndoRecorder::endStep(const QString& key) {
    requireMainThread();
    const auto setting = setting_.lock();
    const auto layer = setting ? setting->layer() : nullptr;
    const QVariant before = begun_.take(key);
    if (!layer || !before.isValid()) return;
    velaLog(LogUndo, 3, QStringLiteral("ending undo group for key path patchProxy.%1").arg(key));
    if (before == setting->valueForInputKey(key)) return;
    steps_.finishStep();
    didEdit(*layer, key, before);
    steps_.finishStep();
}

} // namespace vela
