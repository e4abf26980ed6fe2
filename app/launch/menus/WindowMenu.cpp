#include "app/base/shell/MenuEntries.h"
#include "libs/networking/NMOnlineDefaults.h"
#include "platform/ui/Menu.h"

#include <QApplication>
#include <QWidget>

namespace vela {

namespace {

const bool entries = [] {
    addMenuEntry(
        {"Window", 10, "Minimize", "performMiniaturize:", "Ctrl+M"},
        [](const ActionSender&) { QApplication::activeWindow()->showMinimized(); },
        [](MenuItem&) { return QApplication::activeWindow() != nullptr; });

    // Answered by those who have these windows, with addApplicationAction.
    for (const MenuEntry& entry : std::initializer_list<MenuEntry>{
             {"Window", 21, "Show Recent Recordings", "showRecordings:"},
             {"Window", 30, "NDI Settings…", "showNDISettings:"},
             {"Window", 31, "Join Zoom Meeting…", "showZoomMeetingLogin:"},
         })
        addMenuEntry(entry);
    return true;
}();

} // namespace

} // namespace vela
