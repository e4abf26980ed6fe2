#include "app/core/undo/DocumentUndo.h"

#include "platform/object/NotificationCenter.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"

namespace vela {

void DocumentUndo::setup() {
    undoManager_->setLevelsOfUndo(20);
    auto count = [this](const QString& name, ChangeKind kind) {
        return NotificationCenter::shared().observe(this, name, undoManager_.get(),
                                                    [this, kind](Notification&) { updateChangeCount(kind); });
    };
    tokens_[0] = count(UndoManagerDidCloseUndoGroupNotification, Done);
    tokens_[1] = count(UndoManagerDidUndoChangeNotification, Undone);
    tokens_[2] = count(UndoManagerDidRedoChangeNotification, Redone);
}

// ---- Registering

Ref<HYUndoManager> DocumentUndo::undoManager() const {
    return undoDisableState_ > 0 || isClosed_ ? nullptr : undoManager_;
}

void DocumentUndo::disableUndoRegistration() {
    undoLock_.lock();
    const long level = ++undoDisableState_;
    velaLog(LogUndo, 3,
            QString::asprintf("undos disabled (at level %ld); current undo grouping level = %ld", level,
                              long(undoManager_->groupingLevel())));
}

void DocumentUndo::enableUndoRegistration() {
    if (!undoLock_.isHeldByCurrentThread()) {
        velaLog(LogUndo, 2, QStringLiteral("Attempt to enabled undos when they were already enabled."));
        return;
    }
    const long level = --undoDisableState_;
    velaLog(LogUndo, 3,
            QString::asprintf("undos  enabled (at level %ld); current undo grouping level = %ld", level,
                              long(undoManager_->groupingLevel())));
    undoLock_.unlock();
}

void DocumentUndo::close() {
    isClosed_ = true;
    undoManager_->removeAllActions();
}

// ---- Counting changes

void DocumentUndo::updateChangeCount(ChangeKind kind) {
    dispatch_async_to_main_if_needed([weak = weakOf(this), kind] {
        if (auto self = weak.lock()) self->count(kind);
    });
}

void DocumentUndo::updateChangeCountWithNonUndoableChange() {
    dispatch_async_to_main_if_needed([weak = weakOf(this)] {
        auto self = weak.lock();
        if (!self) return;
        self->savedStateIsOutOfReach_ = true;
        self->count(Done);
    });
}

void DocumentUndo::count(ChangeKind kind) {
    if (kind == Cleared) {
        undoManager_->endTurn(); // else what was changed right before would count when the turn is over
        changes_ = 0;
        savedStateIsOutOfReach_ = false;
    } else {
        savedStateIsOutOfReach_ |= kind == Done && changes_ < 0;
        changes_ += kind == Undone ? -1 : 1;
    }
    isEdited = changes_ != 0 || savedStateIsOutOfReach_;
}

} // namespace vela
