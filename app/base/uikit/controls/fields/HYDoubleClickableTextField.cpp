#include "app/base/uikit/controls/fields/HYDoubleClickableTextField.h"

#include <QMouseEvent>

namespace vela {

HYDoubleClickableTextField::HYDoubleClickableTextField(QWidget* parent) : TextField(parent) {
    setLooksLikeLabel(true);
    setFocusPolicy(Qt::NoFocus);
    onCommand = [this](Command command) {
        if (command != Command::Escape || isReadOnly()) return false;
        endEditing();
        return true;
    };
    connect(this, &QLineEdit::editingFinished, this, &HYDoubleClickableTextField::endEditing);
}

void HYDoubleClickableTextField::beginEditing() {
    setLooksLikeLabel(false);
    setFocusPolicy(Qt::StrongFocus);
    setFocus();
    selectAll();
}

void HYDoubleClickableTextField::endEditing() {
    if (isReadOnly()) return;
    setLooksLikeLabel(true);
    setFocusPolicy(Qt::NoFocus);
    clearFocus();
    setCursorPosition(0);
    updateGeometry();
}

// As wide as its text, like a label.
QSize HYDoubleClickableTextField::sizeHint() const {
    const QSize usual = TextField::sizeHint();
    return isReadOnly() ? QSize(fontMetrics().horizontalAdvance(text()) + 12, usual.height()) : usual;
}

// The row below a label is selected, dragged and asked for its menu.
bool HYDoubleClickableTextField::event(QEvent* event) {
    const QEvent::Type type = event->type();
    const bool isForRow = type == QEvent::MouseButtonPress || type == QEvent::MouseMove ||
                          type == QEvent::MouseButtonRelease || type == QEvent::ContextMenu;
    if (!isForRow || !isReadOnly()) return TextField::event(event);
    event->ignore();
    return false;
}

void HYDoubleClickableTextField::mouseDoubleClickEvent(QMouseEvent* event) {
    const bool begins = isReadOnly();
    if (begins) beginEditing();
    TextField::mouseDoubleClickEvent(event);
    if (begins) selectAll(); // also at a third click, which the field now awaits
}

} // namespace vela
