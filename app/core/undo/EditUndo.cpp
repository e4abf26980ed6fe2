#include "app/core/undo/EditUndo.h"

#include "app/core/undo/DocumentUndo.h"
#include "platform/threads/ThreadChecks.h"

namespace vela {

using States = std::shared_ptr<QVariantMap>; // by the names of the things

static void registerStep(DocumentUndo& undo, const States& states, const EditUndo::Exchange& exchange,
                         const QString& actionName) {
    const auto manager = undo.undoManager();
    if (!manager) return;
    manager->registerUndo(refOf(&undo), [=](DocumentUndo& same) {
        auto had = std::exchange(*states, {});
        for (auto [thing, state] : had.asKeyValueRange()) state = exchange(thing, state);
        registerStep(same, std::make_shared<QVariantMap>(std::move(had)), exchange, actionName);
    });
    manager->setActionName(actionName);
}

void EditUndo::didEdit(const Ref<DocumentUndo>& undo, const QString& thing, const QVariant& before,
                       const Exchange& exchange, const QString& actionName) {
    requireMainThread();
    const auto manager = undo->undoManager();
    if (!manager) return finishStep();
    const bool isSaved = !undo->isEdited() && manager->groupingLevel() == 0;
    const bool goesOn = states_ && !states_->isEmpty() && !isSaved && !sinceEdit_.hasExpired(pause_);
    sinceEdit_.start();
    if (!goesOn) {
        states_ = std::make_shared<QVariantMap>();
        registerStep(*undo, states_, exchange, actionName);
    }
    if (!states_->contains(thing)) states_->insert(thing, before);
}

} // namespace vela
