#include "app/remote/api/RemoteUndoStep.h"

#include "app/core/show/Show.h"
#include "app/core/undo/HYUndoManager.h"

namespace vela {

// Several requests may be served in one turn of the event loop, so the turn must not gather them. A step that the
// operator holds open, by dragging a slider for one, can only be joined; it keeps its name.
RemoteUndoStep::RemoteUndoStep(const Ref<Show>& show) : manager_(show ? show->undoManager() : nullptr) {
    if (!manager_) return;
    isPartOfAnother_ = manager_->groupingLevel() > 0;
    otherName_ = manager_->undoActionName();
    groupedByEvent_ = manager_->groupsByEvent();
    manager_->setGroupsByEvent(false);
    manager_->beginUndoGrouping();
}

RemoteUndoStep::~RemoteUndoStep() {
    if (!manager_) return;
    static const QString suffix = QStringLiteral(" (Remote)");
    const QString name = manager_->undoActionName();
    if (isPartOfAnother_)
        manager_->setActionName(otherName_);
    else if (!name.isEmpty() && !name.endsWith(suffix))
        manager_->setActionName(name + suffix);
    manager_->endUndoGrouping();
    manager_->setGroupsByEvent(groupedByEvent_);
}

void setUndoActionName(const Show& show, const QString& name) {
    if (const auto manager = show.undoManager()) manager->setActionName(name);
}

QString undoActionName(const Show& show) {
    const auto manager = show.undoManager();
    return manager ? manager->undoActionName() : QString();
}

} // namespace vela
