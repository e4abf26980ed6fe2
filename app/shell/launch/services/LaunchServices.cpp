#include "data/UserDefaults.h"
#include "foundation/BundleInformation.h"
#include "launch/QuartzComposerPlugIns.h"
#include "networking/NMOnlineDefaults.h"
#include "object/NotificationCenter.h"
#include "shell/LaunchSteps.h"
#include "shell/diagnostics/DiagnosticsSetup.h"
#include "shell/diagnostics/HYDiagnostics.h"
#include "shell/packages/NMRemoteResourcesController.h"
#include "shell/settings/HYUserDefaults.h"
#include "threads/Log.h"

// The steps of the launch that only call a service of the shell.

namespace vela {

namespace {

void reportLaunch() {
    const QString version = shortVersionString();
    const QVariantMap counts = NotificationCenter::shared().post(ApplicationLaunchNotification).userInfo;
    QVariantMap properties{{"ShortVersionString", version.isEmpty() ? "-" : version}};
    properties.insert(counts);
    HYDiagnostics::shared().reportEventWithName("ApplicationLaunch", properties);
}

const bool provided = [] {
    LaunchSteps::provide("Diagnostics", setupDiagnostics);
    LaunchSteps::provide("QCPlugIns", [] {
        const bool haveAllLoaded = loadQCPlugInsFromBundle();
        velaLog(LogSources, 3, QStringLiteral("QC Plug-Ins %1").arg(int(haveAllLoaded)));
    });
    LaunchSteps::provide("UserDefaults", HYUserDefaults::registerUserDefaults);
    LaunchSteps::provide("DiagnosticsPermission", askForDiagnosticsPermission);
    LaunchSteps::provide("CompositionDemoMode",
                         [] { UserDefaults::standard().setValue("HYCompositionDemoMode", false); });
    LaunchSteps::provide("RemoteResources", [] { NMRemoteResourcesController::loadRemoteResources([] {}); });
    LaunchSteps::provide("LaunchEvent", reportLaunch);
    return true;
}();

} // namespace

} // namespace vela
