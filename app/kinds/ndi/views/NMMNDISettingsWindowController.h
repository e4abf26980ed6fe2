#pragma once

#include "platform/ui/WindowController.h"

namespace vela {

// The one window for the NDI settings and the list of known sources.
class NMMNDISettingsWindowController : public WindowController {
public:
    static NMMNDISettingsWindowController& sharedWindowController();

private:
    void windowDidLoad() override;
};

} // namespace vela
