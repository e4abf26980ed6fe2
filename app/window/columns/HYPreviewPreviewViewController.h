#pragma once

#include "app/window/columns/MonitorViewController.h"

namespace vela {

// Names the selected layer and shows its edited variant. While the picture can be seen, the pane counts as a viewer of
// the preview engine.
class HYPreviewPreviewViewController : public MonitorViewController {
public:
    using MonitorViewController::MonitorViewController;
    void cleanup() override;

    // Whether anything of the window is on a screen.
    void setWindowIsVisible(bool isVisible);

protected:
    QWidget* loadView() override;
    void viewDidLoad() override;
    void didChangeCollapsed() override { updateViewing(); }

private:
    void validateCurrentSettingsControl();
    void updateViewing();
    void openHelpURL();

    bool windowIsVisible_ = true, isViewing_ = false;
};

} // namespace vela
