#include "app/window/editors/inputs/TextEditUndo.h"

#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/HYVideoLayerSetting.h"
#include "app/core/show/Show.h"
#include "app/core/undo/HYUndoManager.h"
#include "platform/object/ChangesByHand.h"
#include "platform/ui/TextField.h"

#include <QApplication>
#include <QWidget>

namespace vela {

TextEditUndo::TextEditUndo(QWidget* control, const Ref<HYVideoLayerSetting>& setting, const QString& inputKey)
    : QObject(control), setting_(setting), inputKey_(inputKey) {}

void TextEditUndo::begin() {
    const auto setting = setting_.lock();
    if (isOpen_ || !setting) return;
    isOpen_ = setting->inputUndo.beginStep(inputKey_);
    if (isOpen_) qApp->installEventFilter(this);
}

void TextEditUndo::end() {
    if (!std::exchange(isOpen_, false)) return;
    qApp->removeEventFilter(this);
    const auto setting = setting_.lock();
    if (!setting) return;
    const ChangesByHand own;
    const auto layer = setting->layer();
    const auto show = layer ? layer->document() : nullptr;
    setting->inputUndo.endStep(inputKey_);
    // The command that ends the typing makes a step of its own.
    if (const auto manager = show ? show->undoManager() : nullptr) manager->endTurn();
}

// Buttons and the keys of menus act without taking the keyboard from the control.
bool TextEditUndo::eventFilter(QObject* receiver, QEvent* event) {
    const QEvent::Type type = event->type();
    const bool isLeft = receiver == parent() && (type == QEvent::FocusOut || type == QEvent::Hide);
    if (isLeft || type == QEvent::MouseButtonPress || isOtherCommand(*event)) end();
    return false;
}

} // namespace vela
