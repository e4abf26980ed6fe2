#pragma once

#include "platform/object/Object.h"

namespace vela {

class HYUndoManager;
class Show;

// What is registered while this lives is one step of undo, whose name gets " (Remote)". Main thread.
class RemoteUndoStep {
public:
    // The show may be null.
    explicit RemoteUndoStep(const Ref<Show>& show);
    RemoteUndoStep(const RemoteUndoStep&) = delete;
    ~RemoteUndoStep();

private:
    const Ref<HYUndoManager> manager_;
    bool groupedByEvent_ = true, isPartOfAnother_ = false;
    QString otherName_;
};

// Names the step that is open.
void setUndoActionName(const Show& show, const QString& name);
QString undoActionName(const Show& show);

} // namespace vela
