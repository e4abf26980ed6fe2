#include "app/window/mixer/DynamicsPopover.h"

#include "app/base/uikit/controls/windows/Panels.h"
#include "app/core/audio/mixes/HYAudioMixConfiguration.h"
#include "platform/ui/WindowController.h"

namespace vela {

void DynamicsPopover::toggle(QWidget* at) {
    if (isShown()) return popover_->close();
    const auto mix = mix_.lock();
    if (!mix || !at) return;
    for (QWidget* window : windowsWithIdentifier(mix->identifier)) window->close();

    QWidget* settings = mix->dynamicsEffectViewWithSize({150, 150});
    popover_ = HYPopover::autoResizingPopoverWithContentView(settings ? settings : new QWidget);
    popover_->setDetachable(true, mix->title() + " Dynamics");
    popover_->onDetach = [popover = popover_.get(), identifier = mix->identifier()] {
        popover->window()->setObjectName(identifier);
    };
    popover_->show(at, Popover::Edge::Right);
}

} // namespace vela
