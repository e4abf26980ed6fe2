#include "app/core/layers/ValueUndoRecorder.h"

#include "app/core/layers/HYVideoLayer.h"
#include "app/core/rendering/compositions/HYQCPatchProxy.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/show/Show.h"
#include "app/core/undo/HYUndoManager.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"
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

    const auto show = layer->document();
    const auto manager = show && layer->stack() ? show->undoManager() : nullptr;
    if (!manager || undoSuspendedForInputKey(key) || !change.oldValue.isValid() || !change.newValue.isValid() ||
        key.startsWith(HYCompositionParameterPrefixHiddenInputsGroup))
        return;
    keepGroupOpen(manager);
    registerValue(key, change.oldValue);
}

void ValueUndoRecorder::keepGroupOpen(const Ref<HYUndoManager>& manager) {
    if (!groupingManager_) {
        if (manager->groupingLevel() > 0) return; // the edit is part of something else
        groupingManager_ = manager;
        manager->setUndoEnabled(false);
        manager->beginUndoGrouping();
    }
    closeUndoGroupTimer_ = Timer::once(Queue::main(), Seconds(0.2), [weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->closeUndoGroup();
    });
}

void ValueUndoRecorder::closeUndoGroup() {
    const auto manager = std::exchange(groupingManager_, {});
    if (!manager) return;
    closeUndoGroupTimer_.cancel();
    dispatch_async_to_main_if_needed([manager] { // the last to hold a recorder may be the preview's thread
        manager->endUndoGrouping();
        manager->setUndoEnabled(true);
    });
}

void ValueUndoRecorder::registerValue(const QString& key, const QVariant& value) {
    requireMainThread();
    if (const auto setting = setting_.lock())
        setting->registerUndo([key, value](HYVideoLayerSetting& found) { found.valueUndo()->restoreValue(key, value); },
                              "UndoActionSettingValueChange");
}

// Registers the way back itself: a variant that undo has just made anew was never rendered.
void ValueUndoRecorder::restoreValue(const QString& key, const QVariant& value) {
    requireMainThread();
    const auto setting = setting_.lock();
    registerValue(key, setting->valueForInputKey(key));
    withoutRecording(key, [&] { setting->setValue(value, key); });
}

void ValueUndoRecorder::withoutRecording(const QString& key, const Block& edit) {
    requireMainThread();
    const bool wasSuspended = undoSuspendedForInputKey(key);
    undoSuspensions_.insert(key);
    edit();
    if (!wasSuspended) undoSuspensions_.remove(key);
}

// ---- Groups by hand

void ValueUndoRecorder::suspendUndoForInputKey(const QString& key) {
    requireMainThread();
    undoSuspensions_.insert(key);
    velaLog(LogUndo, 3, QStringLiteral("undo recording suspended for KVO key path patchProxy.%1").arg(key));
}

void ValueUndoRecorder::resumeUndoForInputKey(const QString& key) {
    requireMainThread();
    undoSuspensions_.remove(key);
    velaLog(LogUndo, 3, QStringLiteral("undo recording resumed for KVO key path patchProxy.%1").arg(key));
}

bool ValueUndoRecorder::beginUndoGroupForInputKeyAtIndex(int index) {
    requireMainThread();
    const auto setting = setting_.lock();
    const QString key = setting ? setting->inputKeys().value(index) : QString();
    const QVariant value = key.isEmpty() ? QVariant() : setting->valueForInputKey(key);
    if (!value.isValid()) return false;
    undoOldValues_[key] = value;
    velaLog(LogUndo, 3,
            QStringLiteral("beginning undo group for key path patchProxy.%1, old value is %2")
                .arg(key, isSecretInputKey(key) ? QStringLiteral("(not shown)") : value.toString()));
    suspendUndoForInputKey(key);
    return true;
}

bool ValueUndoRecorder::endUndoGroupForInputKeyAtIndex(int index) {
    requireMainThread();
    const auto setting = setting_.lock();
    const QString key = setting ? setting->inputKeys().value(index) : QString();
    if (key.isEmpty()) return false;
    velaLog(LogUndo, 3, QStringLiteral("ending undo group for key path patchProxy.%1").arg(key));
    if (!undoOldValues_.contains(key)) {
        logMessage(QStringLiteral("old value missing when trying to end undo group %1").arg(key));
        return false;
    }
    if (undoOldValues_[key] == setting->valueForInputKey(key)) {
        velaLog(LogUndo, 3, QStringLiteral("old and new values are the same for key %1").arg(key));
    } else {
        registerValue(key, undoOldValues_.take(key));
        velaLog(LogUndo, 3, QStringLiteral("registered undo for key path patchProxy.%1").arg(key));
    }
    resumeUndoForInputKey(key);
    return true;
}

} // namespace vela
