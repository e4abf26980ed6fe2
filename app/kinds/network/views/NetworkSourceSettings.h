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
    // What the user should know before agreeing to a source from elsewhere.
    virtual QString warning() const {
        return QStringLiteral("This came with the show. It connects once you allow it.");
    }

private:
    void showLog();

    Ref<HYRootPresenterWindowController> logWindow_;
};

} // namespace vela
