#pragma once

#include "platform/object/UndoManager.h"
#include "platform/threads/Queue.h"

#include <atomic>

namespace vela {

// The undo manager of a show. Remote control and observers of settings register from threads of their own.
class HYUndoManager : public UndoManager {
public:
    // While it is off, undo and redo do nothing; registering goes on.
    void setUndoEnabled(bool enabled) { undoEnabled_ = enabled; }
    bool undoEnabled() const { return undoEnabled_; }

    // Makes each step back or forth, if it is set: whoever sets it surrounds the step with what that needs.
    std::function<void(const Block& step)> performStep;
    void undo() override;
    void redo() override;
    using UndoManager::endTurn;

    // Runs the block while no other thread registers or undoes. What it registers away from the main thread becomes one
    // step of its own, also when it throws. The block only registers: it must not wait for another thread.
    void performThreadSafeUndoRegistrations(const std::function<void()>& block);

private:
    void perform(const Block& step) const;
    std::atomic<bool> undoEnabled_ = true;
};

} // namespace vela
