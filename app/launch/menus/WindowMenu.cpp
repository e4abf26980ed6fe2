#include "app/base/shell/LaunchSteps.h"
#include "app/base/shell/MenuEntries.h"
#include "app/base/uikit/controls/menus/HYMenu.h"
#include "app/core/document/HYDocumentController.h"
#include "app/launch/HYAppDelegate.h"
#include "libs/networking/NMOnlineDefaults.h"
#include "platform/ui/Menu.h"
#include "platform/ui/windows/OperatorsWindow.h"

#include <QWidget>

namespace vela {

namespace {

// The open shows stand below the rest. That in which the user works is checked.
void listShows() {
    Menu* const windows = HYAppDelegate::shared()->mainMenu().itemWithTitle("Window")->submenu();
    windows->setNeedsUpdate([above = windows->addSeparator()](Menu& menu) {
        const QList<QAction*> all = menu.actions();
        qDeleteAll(all.mid(all.indexOf(above) + 1));
        const auto& controller = HYDocumentController::sharedDocumentController();
        for (const auto& show : controller.documents()) {
            MenuItem* item = menu.addItem(controller.titleOf(*show));
            item->setState(show == controller.currentDocument());
            item->setHandler([show = weakOf(show.get())](MenuItem&) {
                if (const auto open = show.lock()) open->showWindows();
            });
        }
    });
}

const bool entries = [] {
    addMenuEntry(
        {"Window", 10, "Minimize", "performMiniaturize:", "Ctrl+M"},
        [](const ActionSender&) { windowInUse()->showMinimized(); },
        [](MenuItem&) { // taskbars bring back neither panels nor questions
            const QWidget* window = windowInUse();
            return window && window->windowType() == Qt::Window;
        });

    // Answered by those who have these windows, with addApplicationAction.
    for (const MenuEntry& entry : std::initializer_list<MenuEntry>{
             {"Window", 21, "Show Recent Recordings", "showRecordings:"},
             {"Window", 30, "NDI Settings…", "showNDISettings:"},
             {"Window", 31, "Join Zoom Meeting…", "showZoomMeetingLogin:"},
         })
        addMenuEntry(entry);
    return LaunchSteps::provide("DocumentController", listShows);
}();

} // namespace

} // namespace vela
