#pragma once

#include "app/base/uikit/controls/buttons/HYButtonWithContextMenu.h"
#include "platform/ui/ViewController.h"

namespace vela {

class HYBadgedToolbarItem;
class HYShowStatusViewController;
class Show;

// The bar at the top of a show's window. Its buttons send their actions up to the window, which also keeps their
// states.
class DocumentToolbar : public ViewController, public HYButtonWithContextMenuDelegate {
public:
    explicit DocumentToolbar(const Ref<Show>& document);
    void cleanup();

    const Ref<HYShowStatusViewController> showStatusViewController;
    // The one that sends the action.
    Button* button(const QString& action);
    // With the number of unread news; 0 takes the button away.
    void showNewsButton(unsigned unreadCount);

    Menu* buttonWithContextMenu(Button& button, Menu* menu, QContextMenuEvent& event) override;

protected:
    QWidget* loadView() override;

private:
    QWidget* makeShowButton();

    const Weak<Show> document_;
    HYBadgedToolbarItem* newsItem_ = nullptr;
};

} // namespace vela
