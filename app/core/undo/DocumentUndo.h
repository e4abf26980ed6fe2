#pragma once

#include "app/base/uikit/concurrency/HYRecursiveLock.h"
#include "app/core/undo/HYUndoManager.h"
#include "platform/object/Property.h"

namespace vela {

// A document's say over undo: it owns the undo manager, switches registering off while a show is read or written, and
// counts the changes since the last save.
class DocumentUndo : public Object {
public:
    // As the counts are stored and logged.
    enum ChangeKind { Done = 0, Undone = 1, Cleared = 2, Redone = 5 };

    // None while registering is switched off. So ask each time, and without one register nothing.
    Ref<HYUndoManager> undoManager() const;

    // Sections nest. One thread at a time is in them: another one waits here until the outermost has ended.
    void disableUndoRegistration();
    // On the thread that disabled it. Without a section it only logs.
    void enableUndoRegistration();
    // For a document that is closing: undo stays off, and nobody waits for it any more.
    void close();

    // Counts on the main thread, at once or soon. The undo manager's steps count themselves.
    void updateChangeCount(ChangeKind kind);
    // For a change that can't be undone: the document stays edited until the count is cleared.
    void updateChangeCountWithNonUndoableChange();
    // Whether there are changes since the last save.
    Property<bool> isEdited{this, "isEdited", false};

protected:
    void setup() override;

private:
    void count(ChangeKind kind);

    const Ref<HYUndoManager> undoManager_ = make<HYUndoManager>();
    HYRecursiveLock undoLock_{"Undo Lock"}; // held by the thread that has disabled registering
    std::atomic<long> undoDisableState_ = 0;
    std::atomic<bool> isClosed_ = false;

    // Main thread.
    int changes_ = 0;                     // negative after undoing what was saved
    bool savedStateIsOutOfReach_ = false; // by a change that can't be undone, or in place of those undone
    Token tokens_[3];
};

// Registering is off as long as this lives.
class UndoDisabled {
public:
    explicit UndoDisabled(const Ref<DocumentUndo>& undo) : undo_(undo) { undo_->disableUndoRegistration(); }
    ~UndoDisabled() { undo_->enableUndoRegistration(); }
    UndoDisabled(const UndoDisabled&) = delete;

private:
    const Ref<DocumentUndo> undo_;
};

} // namespace vela
