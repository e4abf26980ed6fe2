#include "app/base/shell/LaunchSteps.h"
#include "app/base/shell/MenuEntries.h"
#include "app/base/shell/settings/HYUserDefaults.h"
#include "app/base/shell/settings/YouTubeAppName.h"
#include "app/base/uikit/controls/menus/HYMenu.h"
#include "app/launch/HYAppDelegate.h"
#include "libs/networking/NMWebsnippetFeed.h"
#include "platform/data/UserDefaults.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/DragAndDrop.h"

#include <QInputDialog>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QUrl>

// The menu "Debug", for developers and for support. Only there while the user default "Debug" is on.

namespace vela {

namespace {

void manuallyProcessURL() {
    Alert alert("Manual URL Processing",
                "Please enter the URL you want velaCast to process manually:", {"OK", "Cancel"});
    auto* field = new QLineEdit;
    field->setMinimumWidth(400);
    const auto text = std::make_shared<QString>(); // the field goes with the alert
    QObject::connect(field, &QLineEdit::textChanged, field, [text](const QString& now) { *text = now; });
    alert.accessoryView = field;
    alert.show([text](int answer) {
        if (answer == Alert::FirstButton) HYAppDelegate::shared()->handleURL(QUrl(text->trimmed()));
    });
}

void throwException() {
    throw Exception("NSRangeException", "index 0 beyond bounds for empty list");
}

const bool entries = [] {
    addMenuEntry({"Debug", 10, "Process URL…", "manuallyProcessURL:"},
                 [](const ActionSender&) { manuallyProcessURL(); });
    addMenuEntry({"Debug", 31, "Show YouTube Application Name", "reportYouTubeAppName:"}, [](const ActionSender&) {
        Alert alert(QStringLiteral("Used YouTube Application Name: %1").arg(resolveYouTubeAppName()), {});
        alert.style = Alert::Informational;
        alert.show();
    });
    addMenuEntry({"Debug", 40, "Clear User Defaults", "debugClearUserDefaults:"},
                 [](const ActionSender&) { HYUserDefaults::clearUserDefaults(); });
    addMenuEntry({"Debug", 41, "Reset News Feed", "debugResetNewsFeed:"},
                 [](const ActionSender&) { NMWebsnippetFeed_legacy::velaCastFeed().markAsUnread(); });
    addMenuEntry({"Debug", 50, "Throw an Exception", "throwException:"}, [](const ActionSender&) { throwException(); });
    addMenuEntry({"Debug", 51, "Crash", "crashApplication:"}, [](const ActionSender&) { qFatal("Crash requested"); });
    return true;
}();

const bool provided = LaunchSteps::provide("DebugMenu", [] {
    static const Token token = UserDefaults::standard().observe("Debug", Initial, [](const Change&) {
        HYAppDelegate* application = HYAppDelegate::shared();
        if (MenuItem* menu = application ? application->mainMenu().itemWithTitle("Debug") : nullptr)
            menu->setHidden(!UserDefaults::standard().boolValue("Debug"));
    });
});

} // namespace

} // namespace vela
