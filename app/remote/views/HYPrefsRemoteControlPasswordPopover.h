#pragma once

#include "platform/ui/ViewController.h"

namespace vela {

// Offers the digest of the password, which clients may send in its place.
class HYPrefsRemoteControlPasswordPopover : public ViewController {
public:
    HYPrefsRemoteControlPasswordPopover();
    // Copies the password and closes. Nothing happens without one.
    void copyToClipboard();

protected:
    QWidget* loadView() override;
};

} // namespace vela
