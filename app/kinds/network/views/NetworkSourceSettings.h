#pragma once

#include "app/window/sourcelist/HYSourceSettingsViewController.h"

namespace vela {

class Form;
class HYRootPresenterWindowController;

// What the settings of all sources that receive a stream end with: gain, status and the way to the log.
class NetworkSourceSettings : public HYSourceSettingsViewController {
public:
    NetworkSourceSettings();
    void cleanUp() override;

protected:
    QWidget* loadView() final;
    virtual void addRows(Form& form) = 0;
    virtual QString helpTopic() const { return {}; }

private:
    void showLog();

    Ref<HYRootPresenterWindowController> logWindow_;
};

} // namespace vela
