#pragma once

#include "app/window/columns/MonitorSplitViewController.h"

namespace vela {

class HYOutputDestinationStackTableViewController;
class HYProgramViewController;

// The program column: what is on air, above the outputs that it goes to.
class HYProgramSplitViewController : public MonitorSplitViewController {
public:
    explicit HYProgramSplitViewController(const Ref<Show>& document);
    void cleanup();

    const Ref<HYProgramViewController> programViewController;
    const Ref<HYOutputDestinationStackTableViewController> outputDestinationViewController;

protected:
    QWidget* loadView() override;
};

} // namespace vela
