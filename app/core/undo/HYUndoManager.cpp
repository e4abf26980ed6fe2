#include "app/core/undo/HYUndoManager.h"

#include "platform/object/FirstException.h"
#include "platform/threads/MainThread.h"

namespace vela {

void HYUndoManager::undo() {
    if (undoEnabled_) UndoManager::undo();
}

void HYUndoManager::redo() {
    if (undoEnabled_) UndoManager::redo();
}

void HYUndoManager::performThreadSafeUndoRegistrations(const std::function<void()>& block) {
    std::lock_guard guard(lock());
    if (isMainThread()) return block();
    endTurn(); // what the main thread has just registered is another step
    const bool groupsBefore = groupsByEvent();
    setGroupsByEvent(false);
    beginUndoGrouping();
    FirstException thrown;
    thrown.guard(block);
    endUndoGrouping();
    setGroupsByEvent(groupsBefore);
    thrown.rethrow();
}

} // namespace vela
