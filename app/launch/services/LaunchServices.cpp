#include "app/base/shell/LaunchSteps.h"
#include "app/base/shell/diagnostics/DiagnosticsSetup.h"
#include "app/base/shell/diagnostics/HYDiagnostics.h"
#include "app/base/shell/packages/NMRemoteResourcesController.h"
#include "app/base/shell/settings/HYUserDefaults.h"
#include "app/launch/QuartzComposerPlugIns.h"
#include "libs/foundation/BundleInformation.h"
#include "libs/networking/NMOnlineDefaults.h"
#include "platform/data/UserDefaults.h"
#include "platform/net/StrandedConnections.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Log.h"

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

constexpr Seconds longestWait(600);

// Layers and templates to be downloaded. The network may come later than the user.
void loadOffers(Seconds patience) {
    NMRemoteResourcesController::loadRemoteResources([patience] {
        if (!NMRemoteResourcesController::shared().packages().isEmpty()) return;
        Queue::main().after(patience, [patience] { loadOffers(std::min(2 * patience, longestWait)); });
    });
}

const bool provided = [] {
    LaunchSteps::provide("Diagnostics", setupDiagnostics);
    LaunchSteps::provide("QCPlugIns", [] {
        const bool haveAllLoaded = loadQCPlugInsFromBundle();
        velaLog(LogSources, 3, QStringLiteral("QC Plug-Ins %1").arg(int(haveAllLoaded)));
    });
    LaunchSteps::provide("NetworkChanges",
                         [] { static const auto& watch [[maybe_unused]] = *new Token(endStrandedConnections()); });
    LaunchSteps::provide("UserDefaults", HYUserDefaults::registerUserDefaults);
    LaunchSteps::provide("DiagnosticsPermission", askForDiagnosticsPermission);
    LaunchSteps::provide("CompositionDemoMode",
                         [] { UserDefaults::standard().setValue("HYCompositionDemoMode", false); });
    LaunchSteps::provide("RemoteResources", [] { loadOffers(Seconds(30)); });
    LaunchSteps::provide("LaunchEvent", reportLaunch);
    return true;
}();

} // namespace

} // namespace vela
