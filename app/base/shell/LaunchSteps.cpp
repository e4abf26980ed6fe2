#include "app/base/shell/LaunchSteps.h"

#include "platform/threads/Log.h"

#include <QScopeGuard>
#include <algorithm>
#include <map>
#include <mutex>
#include <vector>

namespace vela {

namespace {

struct Phase {
    const char* name;
    QStringList steps;
};

const Phase& phase(LaunchSteps::Phase which) {
    static const Phase phases[] = {
        {"initialize", {"RendererContext"}},
        {"init",
         {"Diagnostics", "SoftwareUpdater", "WindowObservation", "QCPlugIns", "URLHandler", "VideoMemoryMonitor",
          "HTTPServer", "VirtualAudioDriverReset", "AccountTokenTimer", "AccountErrors", "AccountsFramework",
          "SocialNetworkingFramework"}},
        {"will finish launching",
         {"UserDefaults", "SystemDebugMode", "DiagnosticsPermission", "DocumentController", "RecordingManager",
          "HelpMenu", "CallRoomTLS", "CompositionDemoMode"}},
        {"did finish launching",
         {"VirtualCameras", "EnvironmentChecks", "DebugMenu", "RendererMenu", "DeviceManager", "RemoteResources",
          "DeliverURLs", "DeckLinkBrowser", "LaunchEvent", "VirtualDevicePlugIns", "NewsFeed", "TemplateRepositories",
          "XkeysDevices", "WebEngine", "SpareMemory", "RecoveryCopies"}},
        {"is ended from outside", {"KeepChanges"}},
        // Outputs go first, so that every recording is a closed file before anything that it needs is gone.
        {"should terminate", {"StopOutputs"}},
        {"will terminate",
         {"CloseDocuments", "EndBroadcasts", "SaveAccounts", "VirtualAudioDriverReset", "DeckLinkBrowserStop",
          "CallRoomTLSCleanup", "WipePreferences"}},
    };
    return phases[which];
}

std::mutex mutex;

using Providers = std::vector<std::function<void()>>;

std::map<QString, Providers>& provided() {
    static auto& steps = *new std::map<QString, Providers>; // services register before main
    return steps;
}

Providers providersOf(const QString& step) {
    std::lock_guard lock(mutex);
    const auto found = provided().find(step);
    return found != provided().end() ? found->second : Providers();
}

std::vector<std::function<bool()>>& reviews() {
    static auto& reviews = *new std::vector<std::function<bool()>>;
    return reviews;
}

} // namespace

QStringList LaunchSteps::steps(Phase which) {
    return phase(which).steps;
}

bool LaunchSteps::provide(const QString& step, std::function<void()> run) {
    bool known = false;
    for (int which = Initialize; which <= WillTerminate; ++which) known |= steps(Phase(which)).contains(step);
    if (!known) {
        velaLog(LogGeneral, 1, QStringLiteral("There is no launch step \"%1\"").arg(step));
        return false;
    }
    std::lock_guard lock(mutex);
    provided()[step].push_back(std::move(run));
    return true;
}

void LaunchSteps::withdraw(const QString& step) {
    std::lock_guard lock(mutex);
    provided().erase(step);
}

bool LaunchSteps::isProvided(const QString& step) {
    return !providersOf(step).empty();
}

void LaunchSteps::run(Phase which) {
    static int quits = 0; // main thread
    if (which == ShouldTerminate) ++quits;
    const int quitsBefore = quits;
    for (const QString& step : steps(which)) {
        const Providers providers = providersOf(step);
        if (providers.empty()) continue;
        velaLog(LogGeneral, 1, QStringLiteral("Application %1: %2").arg(phase(which).name, step));
        for (const auto& run : providers) {
            try {
                run();
            } catch (const std::exception& exception) {
                velaLog(LogGeneral, 1, QStringLiteral("The step %1 failed: %2").arg(step, exception.what()));
            }
            if (quits != quitsBefore) return;
        }
    }
}

bool addQuitReview(std::function<bool()> mayQuit) {
    reviews().push_back(std::move(mayQuit));
    return true;
}

bool mayQuit() {
    static bool isAsking = false; // the user may ask to quit again, instead of answering
    if (std::exchange(isAsking, true)) return false;
    const auto over = qScopeGuard([] { isAsking = false; });
    return std::all_of(reviews().begin(), reviews().end(), [](const auto& review) { return review(); });
}

} // namespace vela
