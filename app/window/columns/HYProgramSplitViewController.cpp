#include "window/columns/HYProgramSplitViewController.h"

#include "controls/kit/HeaderStrip.h"
#include "views/HYOutputDestinationStackTableViewController.h"
#include "window/columns/HYProgramViewController.h"

namespace vela {

HYProgramSplitViewController::HYProgramSplitViewController(const Ref<Show>& document)
    : MonitorSplitViewController(document),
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
