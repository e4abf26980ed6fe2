#include "app/launch/services/EnvironmentChecks.h"

#include "app/base/shell/LaunchSteps.h"
#include "app/base/shell/preferences/SS_PreferencePaneProtocol.h"
#include "app/launch/QuartzComposerPlugIns.h"
#include "platform/data/UserDefaults.h"
#include "platform/threads/Log.h"
#include "platform/ui/Alert.h"

namespace vela {

static const bool provided = LaunchSteps::provide("SystemDebugMode", offerToEndSystemDebugMode) &&
                             LaunchSteps::provide("EnvironmentChecks", checkEnvironmentAndWarnUser);

void checkEnvironmentAndWarnUser() {
    static bool hasChecked = false;
    if (std::exchange(hasChecked, true)) return;
    checkLogLevels();
    checkQuartzComposerBundles();
}

// A switch that all programs of a desktop may share.
void offerToEndSystemDebugMode() {
    static constexpr char debugMode[] = "_NS_4445425547";
    if (!UserDefaults::standard().boolValue(debugMode)) return;
    Alert alert(
        "Disable the System's Debug Mode?",
        "The application was launched with the system's global debug menu enabled.\n\nIf this was not intentional, "
        "you can disable debug mode now.",
        {"Disable", "Cancel"});
    alert.beginSheet(nullptr, [](int response, bool) {
        if (response == Alert::FirstButton) UserDefaults::standard().remove(debugMode);
    });
}

void checkLogLevels() {
    bool isDetailed = false;
    for (int domain = LogDevices; domain <= LogMiscellaneous; ++domain) isDetailed |= logs(domain, 2);
    if (!isDetailed) return;
    Alert alert("Custom logging levels active.",
                "You have set custom log levels in the preferences. This may interfere with video recording, causing "
                "dropped frames, audio glitches and other severe problems.\n\nOther than for specific tests, it is "
                "advised to set the log levels back to Default. Click Open Preferences to access these settings now.",
                {"OK", "Open Preferences"});
    alert.style = Alert::Informational;
    alert.cancelButton = 0;
    alert.beginSheet(nullptr, [](int response, bool) {
        if (response == Alert::SecondButton) selectPrefPane("HYPrefsDebug");
    });
}

} // namespace vela
