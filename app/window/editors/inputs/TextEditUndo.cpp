#include "app/window/editors/inputs/TextEditUndo.h"

#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/HYVideoLayerSetting.h"
#include "app/core/layers/ValueUndoRecorder.h"
#include "app/core/show/Show.h"
#include "app/core/undo/HYUndoManager.h"
#include "platform/threads/Log.h"
#include "platform/ui/TextField.h"

#include <QApplication>
#include <QWidget>

namespace vela {

TextEditUndo::TextEditUndo(QWidget* control, const Ref<HYVideoLayerSetting>& setting, const QString& inputKey)
    : QObject(control), setting_(setting), index_(setting ? int(setting->inputKeys().indexOf(inputKey)) : -1) {}

void TextEditUndo::begin() {
    const auto setting = setting_.lock();
    if (isOpen_ || !setting) return;
    setting->valueUndo()->closeUndoGroup(); // what was changed right before is a step of its own
    isOpen_ = setting->valueUndo()->beginUndoGroupForInputKeyAtIndex(index_);
    if (!isOpen_) return logMessage(QStringLiteral("view %1 had tag of %2").arg(parent()->objectName()).arg(index_));
    qApp->installEventFilter(this);
}

void TextEditUndo::end() {
    if (!std::exchange(isOpen_, false)) return;
    qApp->removeEventFilter(this);
    const auto setting = setting_.lock();
    if (!setting) return;
    const auto layer = setting->layer();
    const auto show = layer ? layer->document() : nullptr;
    const auto manager = show ? show->undoManager() : nullptr;
    // The step is complete at once: the command that ends the typing makes its own.
    const bool groups = manager && manager->groupsByEvent();
    if (groups) manager->setGroupsByEvent(false);
    if (!setting->valueUndo()->endUndoGroupForInputKeyAtIndex(index_))
        logMessage(QStringLiteral("Group index %1 is invalid").arg(index_));
    if (groups) manager->setGroupsByEvent(true);
}

// Buttons and the keys of menus act without taking the keyboard from the control.
bool TextEditUndo::eventFilter(QObject* receiver, QEvent* event) {
    const QEvent::Type type = event->type();
    const bool isLeft = receiver == parent() && (type == QEvent::FocusOut || type == QEvent::Hide);
    if (isLeft || type == QEvent::MouseButtonPress || isOtherCommand(*event)) end();
    return false;
}

} // namespace vela
