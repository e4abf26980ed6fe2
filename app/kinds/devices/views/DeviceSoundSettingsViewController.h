#pragma once

#include "platform/ui/ViewController.h"

namespace vela {

class Form;

// The format and the delay of the sound of any capture device that has no view of its own for it.
class DeviceSoundSettingsViewController : public ViewController {
protected:
    QWidget* loadView() override;
};

// For a form whose represented object is a capture device.
void addInputDelayRows(Form& form);

} // namespace vela
