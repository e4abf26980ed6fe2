#include "app/base/uikit/controls/fields/HYClickableTextField.h"

#include <QContextMenuEvent>
#include <QMenu>
#include <QMouseEvent>

namespace vela {

// The toolkit would move the focus here before the press is asked about.
HYClickableTextField::HYClickableTextField(QWidget* parent) : TextField(parent) {
    setFocusPolicy(Qt::TabFocus);
}

bool HYClickableTextField::event(QEvent* event) {
    switch (event->type()) {
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonDblClick:
    case QEvent::MouseMove:
    case QEvent::MouseButtonRelease:
        if (shouldHandleMouseEvent && !shouldHandleMouseEvent(*static_cast<QMouseEvent*>(event))) return true;
        if (isReadOnly()) { // a label: the row below is clicked
            event->ignore();
            return true;
        }
        if (event->type() == QEvent::MouseButtonPress) setFocus(Qt::MouseFocusReason);
        break;
    default:
        break;
    }
    return TextField::event(event);
}

void HYTextFieldWithContextMenu::contextMenuEvent(QContextMenuEvent* event) {
    if (!contextMenu) return TextField::contextMenuEvent(event);
    QMenu* proposed = createStandardContextMenu();
    QMenu* menu = contextMenu(proposed);
    if (menu != proposed) delete proposed;
    if (!menu) return;
    menu->setAttribute(Qt::WA_DeleteOnClose);
    menu->popup(event->globalPos());
}

} // namespace vela
