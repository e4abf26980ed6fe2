#include "app/base/uikit/controls/buttons/HYButtonWithContextMenu.h"

#include <QContextMenuEvent>

namespace vela {

void HYButtonWithContextMenu::contextMenuEvent(QContextMenuEvent* event) {
    auto delegate = delegate_.lock();
    if (!delegate) return event->ignore();
    auto* proposed = new Menu({}, this);
    Menu* menu = delegate->buttonWithContextMenu(*this, proposed, *event);
    if (menu != proposed) delete proposed;
    if (!menu) return;
    menu->setAttribute(Qt::WA_DeleteOnClose);
    menu->popup(event->globalPos());
}

} // namespace vela
