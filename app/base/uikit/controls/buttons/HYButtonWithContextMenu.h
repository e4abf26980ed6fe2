#pragma once

#include "platform/object/Object.h"
#include "platform/ui/Button.h"

namespace vela {

// Gives a button the menu of its right click.
class HYButtonWithContextMenuDelegate {
public:
    virtual ~HYButtonWithContextMenuDelegate() = default;
    // Answers the menu to show, the proposed one or another; none for null. The button takes it over.
    virtual Menu* buttonWithContextMenu(Button& button, Menu* menu, QContextMenuEvent& event) = 0;
};

class HYButtonWithContextMenu : public Button {
    Q_OBJECT
public:
    using Button::Button;
    void setContextMenuDelegate(const Weak<HYButtonWithContextMenuDelegate>& delegate) { delegate_ = delegate; }

protected:
    void contextMenuEvent(QContextMenuEvent* event) override;

private:
    Weak<HYButtonWithContextMenuDelegate> delegate_;
};

} // namespace vela
