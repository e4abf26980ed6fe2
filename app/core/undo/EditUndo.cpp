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
    manager->registerUndo(refOf(&undo), [=](DocumentUndo& same) {
        auto had = std::exchange(step->states, {});
        for (auto [thing, state] : had.asKeyValueRange()) state = exchange(thing, state);
        registerStep(same, std::make_shared<Step>(Step{std::move(had)}), exchange, actionName);
    });
    manager->setActionName(actionName);
}

void EditUndo::didEdit(const Ref<DocumentUndo>& undo, const QString& thing, const QVariant& before,
                       const Exchange& exchange, const QString& actionName) {
    requireMainThread();
    if (!undo->undoManager()) return finishStep();
    const bool goesOn = step_ && !step_->isSaved && !step_->states.isEmpty() && !sinceEdit_.hasExpired(pause_);
    sinceEdit_.start();
    if (!goesOn) {
        step_ = std::make_shared<Step>();
        registerStep(*undo, step_, exchange, actionName);
        saves_ = undo->isEdited.observe(undo.get(), [step = std::weak_ptr(step_)](bool isEdited) {
            if (const auto same = step.lock(); same && !isEdited) same->isSaved = true;
        });
    }
    if (!step_->states.contains(thing)) step_->states.insert(thing, before);
}

} // namespace vela
