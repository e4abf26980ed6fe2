#include "app/window/outputlist/HYOutputDestinationDetailsViewController.h"

#include "app/base/uikit/controls/kit/Card.h"
#include "app/base/uikit/controls/menus/KeyRoute.h"
#include "app/core/outputs/HYOutputDestination.h"
#include "app/window/outputlist/OutputStatusViewController.h"
#include "platform/ui/Views.h"

namespace vela {

QWidget* HYOutputDestinationDetailsViewController::loadView() {
    return new CardWell;
}

void HYOutputDestinationDetailsViewController::viewDidLoad() {
    token_ = output_->presentedDetails.observe(
        this, [this](HYOutputDestination::Details) { presentDetails(); }, New | Initial);
}

void HYOutputDestinationDetailsViewController::presentDetails() {
    Ref<ViewController> child;
    if (output_->presentedDetails() == HYOutputDestination::Details::Status) child = viewFor(output_, StatusRole);
    if (!child) {
        if (!settings_) settings_ = viewFor(output_->settings());
        child = settings_;
    }
    if (children().contains(child) || !isViewLoaded()) return;
    endTypingIn(*view()); // somebody else or the show has started it
    removeAllChildren();
    if (child) addChild(child, view());
}

} // namespace vela
