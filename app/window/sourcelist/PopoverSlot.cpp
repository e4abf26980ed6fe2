#include "app/window/sourcelist/PopoverSlot.h"

#include "platform/ui/Popover.h"

namespace vela {

void PopoverSlot::present(const Ref<ViewController>& content, QWidget* control, std::function<void()> didClose) {
    close();
    const auto popover = make<Popover>(content, Popover::Behavior::SemiTransient);
    popover->onClose = [weak = std::weak_ptr(popover_), didClose = std::move(didClose)] {
        const auto slot = weak.lock();
        if (!slot) return;
        if (didClose) didClose();
        if (*slot && !(*slot)->isShown()) *slot = nullptr;
    };
    *popover_ = popover;
    popover->show(control, Popover::Edge::Right);
}

bool PopoverSlot::close() {
    const auto popover = *popover_;
    if (!popover || !popover->isShown()) return false;
    popover->close();
    return true;
}

} // namespace vela
