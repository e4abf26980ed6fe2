#include "app/base/shell/LaunchSteps.h"

#include "platform/threads/Log.h"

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
          "NetworkChanges", "HTTPServer", "VirtualAudioDriverReset", "AccountTokenTimer", "AccountErrors",
          "AccountsFramework", "SocialNetworkingFramework"}},
        {"will finish launching",
         {"UserDefaults", "SystemDebugMode", "DiagnosticsPermission", "DocumentController", "RecordingManager",
          "HelpMenu", "CallRoomTLS", "CompositionDemoMode"}},
        {"did finish launching",
         {"VirtualCameras", "EnvironmentChecks", "DebugMenu", "RendererMenu", "DeviceManager", "RemoteResources",
          "DeliverURLs", "DeckLinkBrowser", "LaunchEvent", "VirtualDevicePlugIns", "NewsFeed", "TemplateRepositories",
          "XkeysDevices", "WebEngine", "HardwareEncoders", "SpareMemory", "RecoveryCopies"}},
        {"is ended from outside", {"KeepChanges"}},
        // Outputs go first, so that every recording is a closed file before anything that it needs is gone.
        {"should terminate", {"StopOutputs"}},
        {"will terminate",
         {"CloseDocuments", "PanelLights", "EndFeeds", "EndBroadcasts", "SaveAccounts", "VirtualAudioDriverReset",
          "DeckLinkBrowserStop", "CallRoomTLSCleanup", "WipePreferences"}},
        {"has lost its display", {"StopOutputs", "PanelLights", "EndBroadcasts"}},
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

std::vector<std::function<void(QuitAnswer)>>& reviews() {
    static auto& reviews = *new std::vector<std::function<void(QuitAnswer)>>;
    return reviews;
}

void reviewFrom(size_t index, const QuitAnswer& then) {
    if (index == reviews().size()) return then(true);
    reviews()[index]([=](bool mayQuit) { mayQuit ? reviewFrom(index + 1, then) : then(false); });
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

bool addQuitReview(std::function<void(QuitAnswer)> review) {
    reviews().push_back(std::move(review));
    return true;
}

void mayQuit(QuitAnswer then) {
    static std::vector<QuitAnswer> waiting; // the user may ask to quit again, instead of answering
    waiting.push_back(std::move(then));
    if (waiting.size() > 1) return;
    reviewFrom(0, [](bool mayQuit) {
        for (const QuitAnswer& answer : std::exchange(waiting, {})) answer(mayQuit);
    });
}

} // namespace vela
