#include "app/base/shell/MenuEntries.h"
#include "app/base/shell/windows/SharedWindows.h"
#include "app/core/document/HYDocumentController.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/show/HYShowController.h"
#include "app/kinds/writers/views/HYRecordingsViewController.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Menu.h"
#include "platform/ui/WindowController.h"
#include "platform/ui/windows/Stacking.h"

namespace vela {

namespace {

// Outputs of other kinds, such as headphones, a projector or the virtual camera, often run all day.
bool isBeingMade(const Ref<HYDocument>& show) {
    const auto runs = [&](HYShowStateProvider::OutputType type) {
        return std::ranges::any_of(show->outputDestinationManager->outputDestinationsOfType(type),
                                   [](const auto& output) { return output->isActive(); });
    };
    return isOnAir(show->showController->showState()) || runs(HYShowStateProvider::Recording) ||
           runs(HYShowStateProvider::Stream);
}

class HYRecordingsWindowController : public WindowController {
public:
    static HYRecordingsWindowController& sharedWindowController() {
        static auto& controller = *new Ref<HYRecordingsWindowController>(make<HYRecordingsWindowController>());
        return *controller;
    }

    // Not over the preview of somebody who makes a show; others may be typing.
    void showUnasked() {
        const auto shows = HYDocumentController::sharedDocumentController().documents();
        if (isVisible() || !hasDisplay() || std::ranges::any_of(shows, isBeingMade)) return;
        const QuietOpening leavesKeyboard;
        showWindow();
        window()->raise(); // window managers put what comes without the keyboard behind the window that has it
        moveWindowIfOccludedByAnyFullscreenOutputDestination(window());
    }

private:
    void windowDidLoad() override {
        setContentController(make<HYRecordingsViewController>());
        window()->setWindowTitle("Recent Recordings");
        window()->setAttribute(Qt::WA_QuitOnClose, false);
        window()->resize(460, 280);
        setFrameAutosaveName("RecordingsWindowPosition");
    }
};

// An output that has finished a recording names itself.
const bool added = addApplicationAction(
    "showRecordings:",
    [](const ActionSender& sender) {
        auto& controller = HYRecordingsWindowController::sharedWindowController();
        sender.representedObject.isValid() ? controller.showUnasked() : toggleWindowOf(controller);
    },
    [](MenuItem& item) {
        const bool isShown = isInSight(HYRecordingsWindowController::sharedWindowController());
        item.setTitle(isShown ? "Hide Recent Recordings" : "Show Recent Recordings");
        return true;
    });

} // namespace

} // namespace vela
