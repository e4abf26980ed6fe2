/*
 * Tells the user at launch about circumstances that may cause trouble, and offers a remedy. Two
 * launch steps lead here: the offer to end the debug mode comes in the earlier phase, the round of
 * checks in the later one. The alerts are modal, so the launch waits for each answer. What the
 * user decides for good is kept in the user defaults.
 */
#include "launch/services/EnvironmentChecks.h"

#include "data/UserDefaults.h"
#include "foundation/BundleInformation.h"
#include "launch/HYAppDelegate.h"
#include "launch/QuartzComposerPlugIns.h"
#include "shell/LaunchSteps.h"
#include "shell/help/HYHelpManager.h"
#include "shell/preferences/SS_PreferencePaneProtocol.h"
#include "threads/Log.h"
#include "ui/Alert.h"

#include <QCoreApplication>

namespace vela {

// Registers both steps before main; the second is only tried if the first name was accepted.
static const bool provided = LaunchSteps::provide("SystemDebugMode", offerToEndSystemDebugMode) &&
                             LaunchSteps::provide("EnvironmentChecks", checkEnvironmentAndWarnUser);

void checkEnvironmentAndWarnUser() {
    static bool hasChecked = false;
    // Lets the checks run once per process, however often this is called.
    if (std::exchange(hasChecked, true)) return;
    checkLogLevels();
    checkQuartzComposerBundles();
    // Stands last because it may end the application.
    checkAppLocation();
}

// A switch that all programs of a desktop may share.
void offerToEndSystemDebugMode() {
    static constexpr char debugMode[] = "_NS_4445425547";
    if (!UserDefaults::standard().boolValue(debugMode)) return;
    Alert alert(
        "Disable macOS Debug Mode?",
        "The application was launched with the global macOS debug menu enabled.\n\nIf this was not intentional, "
        "you can disable debug mode now.",
        {"Disable", "Cancel"});
    // Any other answer leaves the switch in place, so the question returns at the next launch.
    if (alert.runModal() == Alert::FirstButton) UserDefaults::standard().remove(debugMode);
}

void checkLogLevels() {
    bool isDetailed = false;
    // One domain that logs at level 2 is enough. The loop includes both ends and relies on the
    // domains being numbered without gaps.
    for (int domain = LogDevices; domain <= LogMiscellaneous; ++domain) isDetailed |= logs(domain, 2);
    if (!isDetailed) return;
    Alert alert("Custom logging levels active.",
                "You have set custom log levels in the preferences. This may interfere with video recording, causing "
                "dropped frames, audio glitches and other severe problems.\n\nOther than for specific tests, it is "
                "advised to set the log levels back to Default. Click Open Preferences to access these settings now.",
                {"OK", "Open Preferences"});
    alert.style = Alert::Informational;
    // An index, not a button constant: dismissing the alert counts as "OK".
    alert.cancelButton = 0;
    if (alert.runModal() == Alert::SecondButton) selectPrefPane("HYPrefsDebug");
}

void checkAppLocation() {
    static constexpr char suppressed[] = "DontShowAppLocationAlert";
    if (UserDefaults::standard().boolValue(suppressed)) return;
    if (isInApplicationsFolder(QCoreApplication::applicationFilePath())) return;
    Alert alert("Move to Applications Folder",
                "velaCast should be run from the Applications folder to ensure proper functionality. Please move the "
                "application to the Applications folder.",
                {"Quit", "Launch Anyway", "Help"});
    alert.cancelButton = 1; // also without anybody to ask
    alert.showsSuppressionButton = true;
    const int response = alert.runModal();
    // Stored before the answer is looked at, so the choice also holds for somebody who quits.
    if (alert.isSuppressed) UserDefaults::standard().setValue(suppressed, true);
    if (response == Alert::SecondButton) return;
    // "Help" opens the topic and then goes on to terminate just like "Quit"; only "Launch Anyway"
    // has returned by now.
    if (response == Alert::ThirdButton) HYHelpManager::sharedManager().openOnlineHelpForTopic("HYHTInstallationGuide");
    HYAppDelegate::shared()->terminate();
}

} // namespace vela
