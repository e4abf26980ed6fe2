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
    tokens_.push_back(output_->presentedDetails.observe(
        this, [this](HYOutputDestination::Details) { presentDetails(); }, New | Initial));
    tokens_.push_back(output_->liveState.observe(this, [this](HYLiveState) { followStart(); }));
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
    followStart();
}

// A platform may take a minute for that, and what is set meanwhile would not count for this run.
void HYOutputDestinationDetailsViewController::followStart() {
    if (!settings_) return;
    const bool isStarting =
        output_->isWanted() && output_->liveState() == HYLiveState::LiveStartup && hasViewFor(output_, StatusRole);
    if (isStarting) endTypingIn(*settings_->view());
    settings_->view()->setEnabled(!isStarting);
}

} // namespace vela
