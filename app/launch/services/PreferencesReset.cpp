#include "app/launch/services/PreferencesReset.h"

#include "app/base/shell/LaunchSteps.h"
#include "app/base/shell/MenuEntries.h"
#include "app/launch/HYAppDelegate.h"
#include "libs/foundation/NMLogSniffer.h"
#include "platform/data/UserDefaults.h"
#include "platform/ui/Alert.h"

#include <QCoreApplication>
#include <QFile>
#include <unistd.h>

namespace vela {

namespace {

QByteArray programToRelaunch; // empty unless the user has asked for it

void resetVelacast() {
    Alert alert("Do you want to delete all preferences for velaCast and restart it?", {}, {"OK", "Cancel"});
    const auto restart = [](bool may) {
        if (!may) return;
        programToRelaunch = QFile::encodeName(QCoreApplication::applicationFilePath());
        LaunchSteps::provide("WipePreferences", [] { UserDefaults::standard().removeAll(); });
        HYAppDelegate::shared()->quit();
    };
    alert.show([restart](int answer) {
        if (answer == Alert::FirstButton) mayQuit(restart);
    });
}

const bool added = addMenuEntry({"velaCast", 21, "Reset Preferences…", "resetVelacast:"},
                                [](const ActionSender&) { resetVelacast(); });

} // namespace

void relaunchIfPrepared() {
    if (programToRelaunch.isEmpty()) return;
    NMLogSniffer::sharedLogSniffer().finishLogging();         // standard error stays with the new program
    close_range(STDERR_FILENO + 1, ~0u, CLOSE_RANGE_CLOEXEC); // else the engine of web pages would wait for us for good
    char* const arguments[] = {programToRelaunch.data(), nullptr};
    execv(arguments[0], arguments);
    qWarning("velaCast could not be started again."); // the program's file has gone
}

} // namespace vela
