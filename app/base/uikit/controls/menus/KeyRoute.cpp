#include "app/base/uikit/controls/menus/KeyRoute.h"

#include "platform/ui/TextField.h"

#include <QAbstractItemView>
#include <QAbstractSpinBox>
#include <QApplication>
#include <QComboBox>
#include <QDeadlineTimer>
#include <QLineEdit>
#include <algorithm>

namespace vela {

namespace {

QDeadlineTimer holdEnds(0);
bool hasJustTyped = false;

bool isOneOf(Qt::Key key, std::initializer_list<Qt::Key> keys) {
    return std::ranges::count(keys, key);
}

bool isModifier(Qt::Key key) {
    return (key >= Qt::Key_Shift && key <= Qt::Key_ScrollLock) ||
           isOneOf(key, {Qt::Key_AltGr, Qt::Key_Super_L, Qt::Key_Super_R});
}

// Presenters' remotes send these, whatever the operator is doing in the window.
bool turnsPage(Qt::Key key) {
    return isOneOf(key, {Qt::Key_PageUp, Qt::Key_PageDown});
}

bool moves(Qt::Key key) {
    return key >= Qt::Key_Home && key <= Qt::Key_PageDown; // with the arrows
}

// With Ctrl, too, these move and erase by words. Ctrl with Up and Down is left to the menu.
bool edits(QKeyCombination pressed) {
    if (isOneOf(pressed.key(), {Qt::Key_Up, Qt::Key_Down})) return !(pressed.keyboardModifiers() & Qt::ControlModifier);
    return isOneOf(pressed.key(), {Qt::Key_Return, Qt::Key_Enter, Qt::Key_Backspace, Qt::Key_Delete, Qt::Key_Left,
                                   Qt::Key_Right, Qt::Key_Home, Qt::Key_End});
}

// The menu knows how to copy, paste and undo in fields, but not in pages.
bool editsPage(QKeyCombination pressed) {
    return (pressed.keyboardModifiers() & ~Qt::ShiftModifier) == Qt::ControlModifier &&
           isOneOf(pressed.key(), {Qt::Key_A, Qt::Key_C, Qt::Key_V, Qt::Key_X, Qt::Key_Y, Qt::Key_Z});
}

KeyHolder kindOf(const QWidget* focused) {
    // What Tab does not reach is no control.
    if (!focused || focused->isWindow() || focused->focusPolicy() == Qt::ClickFocus) return KeyHolder::Nothing;
    if (focused->inherits("QQuickWidget")) return KeyHolder::Page; // nothing else is made of that
    const bool isList = qobject_cast<const QAbstractItemView*>(focused);
    if (isList || !focused->testAttribute(Qt::WA_InputMethodEnabled)) return KeyHolder::Control;
    const bool isLine = qobject_cast<const QLineEdit*>(focused) || qobject_cast<const QAbstractSpinBox*>(focused) ||
                        qobject_cast<const QComboBox*>(focused);
    return isLine ? KeyHolder::Line : KeyHolder::Text;
}

} // namespace

KeyHolder keyHolderOf(const QWidget* focused) {
    if (QWidget::keyboardGrabber()) return KeyHolder::Grabber;
    if (QApplication::activePopupWidget()) return KeyHolder::Control; // an open menu
    KeyHolder kind = kindOf(focused);
    if (kind == KeyHolder::Control && hasJustTyped) kind = KeyHolder::Resumed;
    return isTyping(kind) || holdEnds.hasExpired() ? kind : KeyHolder::Missed;
}

bool isTyping(KeyHolder holder) {
    return holder == KeyHolder::Line || holder == KeyHolder::Text || holder == KeyHolder::Page;
}

void holdTyping() {
    holdEnds.setRemainingTime(1500);
}

void endHoldOfTyping() {
    holdEnds.setRemainingTime(0);
    hasJustTyped = false;
}

void endTypingIn(const QWidget& view) {
    QWidget* focused = QApplication::focusWidget();
    if (!view.isAncestorOf(focused) || !isTyping(keyHolderOf(focused))) return;
    const bool isByOwnCommand = QApplication::keyboardModifiers() & Qt::ControlModifier;
    if (!isByOwnCommand) {
        holdTyping();
        if (auto* field = qobject_cast<TextField*>(focused)) field->forgetNumber();
    }
    focused->clearFocus(); // else the next control would get it, maybe another field
}

void followTyping(QKeyCombination pressed, KeyHolder holder) {
    if (endsTyping(pressed, holder))
        hasJustTyped = true;
    else if (moves(pressed.key()) || isOneOf(pressed.key(), {Qt::Key_Tab, Qt::Key_Backtab}))
        hasJustTyped = false;
}

KeyRoute routeOfKey(QKeyCombination pressed, bool isHeld, KeyHolder holder, KeyWindow window) {
    const Qt::Key key = pressed.key();
    const bool isCommand = pressed.keyboardModifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier) ||
                           (key >= Qt::Key_F1 && key <= Qt::Key_F35) || turnsPage(key);
    const bool takesLines = holder == KeyHolder::Text || holder == KeyHolder::Page;
    if (isHeld && !takesLines && isOneOf(key, {Qt::Key_Return, Qt::Key_Enter, Qt::Key_Escape})) return KeyRoute::Nobody;
    if (isModifier(key) || (isTyping(holder) && edits(pressed))) return KeyRoute::Holder;
    if (holder == KeyHolder::Page && editsPage(pressed)) return KeyRoute::Holder;
    if (isCommand && window == KeyWindow::Question) return isHeld ? KeyRoute::Holder : KeyRoute::HolderThenShows;
    if (isCommand) return isHeld ? KeyRoute::MenuThenHolder : KeyRoute::MenuThenShows;

    const bool isForWindow = isOneOf(key, {Qt::Key_Tab, Qt::Key_Backtab, Qt::Key_Escape, Qt::Key_Menu});
    if (isTyping(holder) || isForWindow || holder == KeyHolder::Grabber || window != KeyWindow::OfShow)
        return KeyRoute::Holder;
    if (holder == KeyHolder::Missed) return KeyRoute::Nobody;
    if (holder == KeyHolder::Nothing) return isHeld ? KeyRoute::Holder : KeyRoute::HolderAndShow;
    if (moves(key)) return KeyRoute::Holder;
    if (isHeld || (holder == KeyHolder::Resumed && key == Qt::Key_Delete)) return KeyRoute::Nobody;
    const bool isKept =
        isOneOf(key, {Qt::Key_Space, Qt::Key_Return, Qt::Key_Enter, Qt::Key_Delete, Qt::Key_Backspace, Qt::Key_Plus});
    return isKept ? KeyRoute::Holder : KeyRoute::Show;
}

bool endsTyping(QKeyCombination pressed, KeyHolder holder) {
    if (pressed.keyboardModifiers() & ~Qt::KeypadModifier) return false;
    if (pressed.key() == Qt::Key_Escape) return holder == KeyHolder::Line || holder == KeyHolder::Text;
    return holder == KeyHolder::Line && isOneOf(pressed.key(), {Qt::Key_Return, Qt::Key_Enter});
}

} // namespace vela
