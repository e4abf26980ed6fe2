#pragma once

#include "platform/ui/WindowController.h"

namespace vela {

// A window in which a source's settings present another view.
class HYRootPresenterWindowController : public WindowController {
protected:
    void windowDidLoad() override { window()->setMinimumSize(650, 400); }
};

} // namespace vela
