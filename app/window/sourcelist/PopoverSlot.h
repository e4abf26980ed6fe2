#pragma once

#include "platform/object/Object.h"

class QWidget;

namespace vela {

class Popover;
class ViewController;

// The one popover that a pane has open, at the right of one of its controls. It goes with the slot.
class PopoverSlot {
public:
    // In place of one that is open. `didClose` is called however it closes, as long as the slot is there.
    void present(const Ref<ViewController>& content, QWidget* control, std::function<void()> didClose = {});
    // False when none was open.
    bool close();

private:
    // The content is let go when its popover closes: an editor has a thread and holds sources.
    const std::shared_ptr<Ref<Popover>> popover_ = std::make_shared<Ref<Popover>>();
};

} // namespace vela
