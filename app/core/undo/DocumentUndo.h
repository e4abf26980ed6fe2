#pragma once

#include "app/base/uikit/concurrency/HYRecursiveLock.h"
#include "app/core/undo/HYUndoManager.h"
#include "platform/object/Property.h"

namespace vela {

// A document's say over undo: it owns the undo manager, and switches registering off while a show is read or written.
class DocumentUndo : public Object {
public:
    // None while registering is switched off. So ask each time, and without one register nothing.
    Ref<HYUndoManager> undoManager() const;
    // The same one at all times, for what registers nothing.
    HYUndoManager& steps() const { return *undoManager_; }

    // Sections nest. One thread at a time is in them: another one waits here until the outermost has ended.
    void disableUndoRegistration();
    // On the thread that disabled it. Without a section it only logs.
    void enableUndoRegistration();
    // For a document that is closing: undo stays off, and nobody waits for it any more.
    void close();

    // For a step that was to take away what is on air, recorded or sent all the same: it stays, and the user is told.
    void tellThatItStays(const QString& name) const;

    // Whether there are changes since the last save. The document finds that out, and tells each save.
    Property<bool> isEdited{this, "isEdited", false};

protected:
    void setup() override;

private:
    const Ref<HYUndoManager> undoManager_ = make<HYUndoManager>();
    HYRecursiveLock undoLock_{"Undo Lock"}; // held by the thread that has disabled registering
    std::atomic<long> undoDisableState_ = 0;
    std::atomic<bool> isClosed_ = false;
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
