#include "app/core/undo/HYUndoManager.h"

#include "platform/object/FirstException.h"
#include "platform/threads/MainThread.h"

namespace vela {

void HYUndoManager::undo() {
    perform([this] { UndoManager::undo(); });
}

void HYUndoManager::redo() {
    perform([this] { UndoManager::redo(); });
}

void HYUndoManager::perform(const Block& step) const {
    if (undoEnabled_) performStep ? performStep(step) : step();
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
