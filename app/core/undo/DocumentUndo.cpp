#include "app/core/undo/DocumentUndo.h"

#include "platform/object/NotificationCenter.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"

namespace vela {

void DocumentUndo::setup() {
    undoManager_->setLevelsOfUndo(20);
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

void DocumentUndo::tellThatItStays(const QString& name) const {
    NotificationCenter::shared().post(UndoManagerDidPassOverNotification, undoManager_.get(),
                                      {{UndoManagerStepNameKey, name}});
}

} // namespace vela
