#include "app/window/columns/HYProgramSplitViewController.h"

#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/window/columns/HYProgramViewController.h"
#include "app/window/outputlist/HYOutputDestinationStackTableViewController.h"

namespace vela {

HYProgramSplitViewController::HYProgramSplitViewController(const Ref<Show>& document)
    : MonitorSplitViewController(document, "HYProgramSplitViewController"),
      programViewController(make<HYProgramViewController>(document)),
      outputDestinationViewController(make<HYOutputDestinationStackTableViewController>(document)) {}

QWidget* HYProgramSplitViewController::loadView() {
    return split(programViewController, programViewController->monitor(), outputDestinationViewController,
                 outputDestinationViewController->view()->findChild<HeaderStrip*>());
}

void HYProgramSplitViewController::cleanup() {
    programViewController->cleanup();
    outputDestinationViewController->cleanup();
}

} // namespace vela
