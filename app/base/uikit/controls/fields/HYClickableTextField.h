#pragma once

#include "platform/ui/TextField.h"

class QMenu;

namespace vela {

// Asks before it handles the mouse.
class HYClickableTextField : public TextField {
    Q_OBJECT
public:
    explicit HYClickableTextField(QWidget* parent = nullptr);
    // False swallows the press, drag or release.
    std::function<bool(QMouseEvent&)> shouldHandleMouseEvent;

protected:
    bool event(QEvent* event) override;
};

// Lets somebody else make the menu of its right click.
class HYTextFieldWithContextMenu : public TextField {
    Q_OBJECT
public:
    using TextField::TextField;
    // Gets the usual menu and answers what to show, which may be null.
    std::function<QMenu*(QMenu* proposed)> contextMenu;

protected:
    void contextMenuEvent(QContextMenuEvent* event) override;
};

} // namespace vela
