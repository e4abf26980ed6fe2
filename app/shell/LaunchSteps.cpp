/*
 * Runs named pieces of work in a fixed order for each phase of the application's life. Services
 * hand in a function under the name of a step, possibly before main; when a phase runs, it looks
 * up each of its names and calls what it finds. The table of names alone decides the order, so it
 * doesn't matter which service registers first. The mutex guards the registered functions, while
 * the table is constant and read without it.
 */
#include "shell/LaunchSteps.h"

#include "threads/Log.h"

#include <map>
#include <mutex>

namespace vela {

namespace {

struct Phase {
    const char* name;
    QStringList steps;
};

// The enum's value is the index, so the rows must stand in the order of the enumerators.
const Phase& phase(LaunchSteps::Phase which) {
    static const Phase phases[] = {
        {"initialize", {"HoldURLs", "RendererContext", "ValueTransformers"}},
        {"init",
         {"Diagnostics", "SoftwareUpdater", "WindowObservation", "QCPlugIns", "StoredURLs", "URLHandler",
          "VideoMemoryMonitor", "HTTPServer", "VirtualAudioDriverReset", "AccountTokenTimer", "AccountErrors",
          "LocalNotifications", "AccountsFramework", "SocialNetworkingFramework"}},
        {"will finish launching",
         {"UserDefaults", "SystemDebugMode", "DiagnosticsPermission", "DocumentController", "RecordingManager",
          "HelpMenu", "CallRoomTLS", "CompositionDemoMode"}},
        {"did finish launching",
         {"VirtualCameras", "EnvironmentChecks", "DebugMenu", "DeviceManager", "RemoteResources", "DeliverURLs",
          "DeckLinkBrowser", "LaunchEvent", "VirtualDevicePlugIns", "NewsFeed", "TemplateRepositories",
          "XkeysDevices"}},
        // Outputs go first, so that every recording is a closed file before anything that it needs is gone.
        {"should terminate", {"StopOutputs", "ZoomMeeting"}},
        {"will terminate",
         {"VirtualAudioDriverReset", "DeckLinkBrowserStop", "ZoomMeeting", "CallRoomTLSCleanup", "WipePreferences"}},
    };
    return phases[which];
}

// Has a constexpr constructor, so it is ready before a static initializer in another file
// registers a step.
std::mutex mutex;

std::map<QString, std::function<void()>>& provided() {
    // Made at first use, because the order of static initialization across files is open, and
    // never deleted, so that it is still there while other static objects are destroyed.
    static auto& steps = *new std::map<QString, std::function<void()>>; // services register before main
    return steps;
}

} // namespace

QStringList LaunchSteps::steps(Phase which) {
    return phase(which).steps;
}

bool LaunchSteps::provide(const QString& step, std::function<void()> run) {
    bool known = false;
    // A name may stand in several phases, as "ZoomMeeting" does; its one function then runs in
    // each of them.
    for (int which = Initialize; which <= WillTerminate; ++which) known |= steps(Phase(which)).contains(step);
    if (!known) {
        velaLog(LogGeneral, 1, QStringLiteral("There is no launch step \"%1\"").arg(step));
        return false;
    }
    std::lock_guard lock(mutex);
    // A second function for the same step replaces the first.
    provided()[step] = std::move(run);
    return true;
}

bool LaunchSteps::isProvided(const QString& step) {
    std::lock_guard lock(mutex);
    return provided().contains(step);
}

void LaunchSteps::run(Phase which) {
    for (const QString& step : steps(which)) {
        std::function<void()> run;
        {
            std::lock_guard lock(mutex);
            auto found = provided().find(step);
            // Copied under the lock but called without it: a step that calls provide or isProvided
            // would otherwise deadlock.
            if (found != provided().end()) run = found->second;
        }
        if (!run) continue;
        velaLog(LogGeneral, 1, QStringLiteral("Application %1: %2").arg(phase(which).name, step));
        // A step that throws a std::exception is logged, and the steps after it still run.
        try {
            run();
        } catch (const std::exception& exception) {
            velaLog(LogGeneral, 1, QStringLiteral("The step %1 failed: %2").arg(step, exception.what()));
        }
    }
}

} // namespace vela
