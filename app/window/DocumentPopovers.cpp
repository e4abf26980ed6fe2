#include "app/window/DocumentPopovers.h"

#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/base/uikit/controls/windows/Panels.h"
#include "app/core/show/Show.h"
#include "app/window/settings/HYShowSettingsViewController.h"
#include "platform/ui/Button.h"
#include "platform/ui/Views.h"

namespace vela {

namespace {

QString roleOf(DocumentPopovers::Content content) {
    return content == DocumentPopovers::RemoteDeviceSetups ? RemoteDeviceSetupViewRole : RemoteControlAccessViewRole;
}

void addDetachButton(Popover& popover) {
    constexpr int side = 20, inset = 10;
    QWidget* content = popover.content()->view();
    Button* button = symbolButton("VideoPopUpIcon", {}, "Open in a window", side);
    button->setParent(content);
    button->move(content->width() - inset - side, inset);
    button->show();
    QObject::connect(button, &Button::clicked, button, [weak = weakOf(&popover)] {
        if (const auto shown = weak.lock()) shown->detach();
    });
    QObject::connect(button, &Button::clicked, button, &QWidget::hide);
}

} // namespace

Ref<ViewController> DocumentPopovers::instantiateViewControllerForContent(Content content) const {
    const auto show = document_.lock();
    if (!show) return nullptr;
    return content == ShowSettings ? detailsViewController(show) : viewFor(show, roleOf(content));
}

bool DocumentPopovers::canShow(Content content) const {
    return content == ShowSettings || hasViewFor(document_.lock(), roleOf(content));
}

void DocumentPopovers::handleActionForPopoverWithContent(Content content, Button* button) {
    if (closePopoverWindowWithContent(content)) return;
    const auto controller = instantiateViewControllerForContent(content);
    if (!controller) return;
    const auto popover = popovers_[content] = make<Popover>(controller, Popover::Behavior::SemiTransient);
    popover->onClose = popover->onDetach = [button = QPointer<Button>(button)] {
        if (button) button->setState(false);
    };
    button->setState(true);
    popover->show(button, Popover::Edge::Bottom);
    if (content != RemoteDeviceSetups) return;
    popover->setDetachable(true, HYPopover::titleForContent(content));
    addDetachButton(*popover);
}

Ref<Popover> DocumentPopovers::currentlyAttachedPopover() const {
    for (const auto& [content, popover] : popovers_)
        if (popover->isShown() && !popover->isDetached()) return popover;
    return nullptr;
}

bool DocumentPopovers::closePopoverWindowWithContent(Content content) {
    const auto attached = currentlyAttachedPopover();
    if (attached) attached->close();
    const auto own = popovers_.extract(content);
    if (own) own.mapped()->close();
    return own && own.mapped() == attached;
}

void DocumentPopovers::closeAllPopoversAndDetachedWindows() {
    for (const auto& [content, popover] : std::exchange(popovers_, {})) popover->close();
}

} // namespace vela
