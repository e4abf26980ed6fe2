#include "app/core/undo/EditUndo.h"

#include "app/core/undo/DocumentUndo.h"
#include "platform/threads/ThreadChecks.h"

namespace vela {

struct EditUndo::Step {
    QVariantMap states; // of the things, by their names, from before the step; empty once it is undone
    bool isSaved = false;
};

void EditUndo::registerStep(DocumentUndo& undo, const std::shared_ptr<Step>& step, const Exchange& exchange,
                            const QString& actionName) {
    const auto manager = undo.undoManager();
    if (!manager) return;
    const auto takeBack = [=](DocumentUndo& same) {
        auto had = std::exchange(step->states, {});
        for (auto [thing, state] : had.asKeyValueRange()) state = exchange(thing, state);
        registerStep(same, std::make_shared<Step>(Step{std::move(had)}), exchange, actionName);
    };
    manager->registerUndo(refOf(&undo), takeBack, step->states.keys().value(0), [step](const QString& changedThing) {
        return step->states.remove(changedThing) > 0 && step->states.isEmpty();
    });
    if (!manager->isUndoing() && !manager->isRedoing()) manager->setActionName(actionName);
}

void EditUndo::didEdit(const Ref<DocumentUndo>& undo, const QString& thing, const QVariant& before,
                       const Exchange& exchange, const QString& actionName) {
    requireMainThread();
    if (!undo->undoManager()) return finishStep();
    const bool isFromElsewhere = ChangesFromElsewhere::areHere();
    const bool goesOn = step_ && !step_->isSaved && !step_->states.isEmpty() &&
                        !sinceEdit_.hasExpired(step_->states.contains(thing) ? pause_ : pauseBetweenThings_);
    if (!isFromElsewhere) sinceEdit_.start();
    if (goesOn && !isFromElsewhere) {
        if (!step_->states.contains(thing)) step_->states.insert(thing, before);
        return;
    }
    const auto begun = std::make_shared<Step>(Step{{{thing, before}}});
    registerStep(*undo, begun, exchange, actionName);
    if (isFromElsewhere) return; // what is edited here goes on
    step_ = begun;
    saves_ = undo->isEdited.observe(undo.get(), [step = std::weak_ptr(step_)](bool isEdited) {
        if (const auto same = step.lock(); same && !isEdited) same->isSaved = true;
    });
}

} // namespace vela
