#pragma once

#include "app/base/shell/preferences/SS_PreferencePaneProtocol.h"

class QCheckBox;
class QLabel;
class QLineEdit;

namespace vela {

class HYHTTPServer;
class Popover;

// Switches remote control on and off, tells where it is, and takes its password while it is off.
class HYPrefsRemoteControl : public SS_PreferencePaneProtocol {
public:
    HYPrefsRemoteControl();
    explicit HYPrefsRemoteControl(const Ref<HYHTTPServer>& server);

    // There once the view is.
    QCheckBox* checkbox = nullptr;
    QLineEdit* passwordField = nullptr;
    QLabel *passwordLabel = nullptr, *serverDetails = nullptr;
    Ref<Popover> passwordPopover;

protected:
    QWidget* loadView() override;

private:
    void serverEnabledChanged();
    void showPasswordPopover(QWidget* button);
    void updateUI();
    void setServerDetails();

    const Ref<HYHTTPServer> httpServer_;
};

} // namespace vela
