#include "app/core/undo/EditUndo.h"

#include "app/core/undo/DocumentUndo.h"
#include "platform/threads/ThreadChecks.h"

namespace vela {

static void registerStep(DocumentUndo& undo, const QVariant& state, const EditUndo::Exchange& exchange,
                         const QString& actionName) {
    const auto manager = undo.undoManager();
    if (!manager) return;
    manager->registerUndo(refOf(&undo),
                          [=](DocumentUndo& same) { registerStep(same, exchange(state), exchange, actionName); });
    manager->setActionName(actionName);
}

void EditUndo::didEdit(const Ref<DocumentUndo>& undo, const QString& thing, const QVariant& before,
                       const Exchange& exchange, const QString& actionName) {
    requireMainThread();
    constexpr int pause = 1000; // ms
    const bool goesOn = isOpen_ && *isOpen_ && thing == thing_ && !sinceEdit_.hasExpired(pause);
    sinceEdit_.start();
    if (goesOn) return;
    thing_ = thing;
    isOpen_ = std::make_shared<bool>(true);
    registerStep(
        *undo, before,
        [exchange, isOpen = isOpen_](const QVariant& state) {
            *isOpen = false;
            return exchange(state);
        },
        actionName);
}

} // namespace vela
