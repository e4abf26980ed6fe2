#include "platform/web/WebEngine.h"

#include "platform/data/Bundle.h"
#include "platform/data/ChildProcess.h"
#include "platform/data/Folders.h"
#include "platform/net/SocksProxy.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"
#include "platform/threads/Queue.h"
#include "platform/web/WebAddress.h"

#include <QCoreApplication>
#include <QEvent>
#include <QFile>
#include <QFileInfo>
#include <QLibrary>
#include <QLibraryInfo>
#include <QLoggingCategory>
#include <QNetworkProxy>
#include <future>
#include <unistd.h>
#include <utility>
#include <vector>

namespace vela {

namespace {

constexpr Seconds betweenLooks{1.5};
constexpr const char* WithoutSandbox = "QTWEBENGINE_DISABLE_SANDBOX";

std::mutex mutex;
auto& openPorts = *new QSet<int>; // of this machine

QString modulePath() {
    return Bundle::main().path() + QStringLiteral("/Modules/WebEngine.so");
}

// Meanwhile Qt complains of OpenGL twice, which pages painted by the processor don't need. Every user would see it.
struct WithoutWarnings {
    WithoutWarnings() { QLoggingCategory::defaultCategory()->setEnabled(QtWarningMsg, false); }
    ~WithoutWarnings() { QLoggingCategory::defaultCategory()->setEnabled(QtWarningMsg, true); }
};

// Where others connect for this machine, they look names up too. The first call may take a moment.
bool hasSystemProxy() {
    static const bool has = [] {
        const auto found =
            QNetworkProxyFactory::systemProxyForQuery(QNetworkProxyQuery(QUrl("https://www.example.com")));
        return !found.isEmpty() && found.first().type() != QNetworkProxy::NoProxy;
    }();
    return has;
}

// The engine itself would go wherever a stranger's name server sends it.
int proxyPort() {
    static const auto& proxy = *new SocksProxy([](int port) {
        std::lock_guard lock(mutex);
        return openPorts.contains(port);
    });
    return proxy.port();
}

void openPort(int port) {
    std::lock_guard lock(mutex);
    openPorts.insert(port);
}

// Each page is shut off from the rest of the machine by namespaces. Where the system refuses these, as on hardened
// machines and in many containers, the engine would end the whole program as soon as it is opened.
bool canIsolatePages() {
    static const bool can = [] {
        // Who switched the sandbox off, by either way, needs none.
        if (qEnvironmentVariableIsSet(WithoutSandbox) || qgetenv("QTWEBENGINE_CHROMIUM_FLAGS").contains("--no-sandbox"))
            return true;
        const auto status = std::make_shared<std::promise<int>>();
        const auto ended = [status](int result) { status->set_value(result); };
        return !startDetached("unshare", {"--user", "true"}, ended) || status->get_future().get() == 0;
    }();
    return can;
}

WebEngine* openModule() {
    const WithoutWarnings quiet;
    // The engine refuses to run as root with its sandbox. Everybody else keeps it.
    if (geteuid() == 0) qputenv(WithoutSandbox, "1");
    if (!canIsolatePages()) {
        velaLog(LogGeneral, 1, QStringLiteral("Web pages can't be shown: %1").arg(WebEngine::obstacle()));
        return nullptr;
    }
    const int proxy = hasSystemProxy() ? 0 : proxyPort();
    if (!proxy && !hasSystemProxy()) return nullptr;
    QLibrary module(modulePath());
    if (const auto start = reinterpret_cast<decltype(&velaStartWebEngine)>(module.resolve("velaStartWebEngine")))
        return start({applicationSupportFolder() + QStringLiteral("/WebData"), isOfTheWeb, proxy, openPort});
    velaLog(LogGeneral, 1, QStringLiteral("Web pages can't be shown: %1").arg(module.errorString()));
    return nullptr;
}

// Notes when the user was last busy with the windows.
class Hands : public QObject {
public:
    explicit Hands(QObject* application) : QObject(application) { application->installEventFilter(this); }
    bool rest() const { return hostSeconds() - busyAt_ > calm; }

private:
    bool eventFilter(QObject*, QEvent* event) override {
        switch (event->type()) {
        case QEvent::MouseMove:
        case QEvent::MouseButtonPress:
        case QEvent::Wheel:
        case QEvent::KeyPress:
            busyAt_ = hostSeconds();
            break;
        default:
            break;
        }
        return false;
    }

    static constexpr double calm = 4; // seconds
    double busyAt_ = hostSeconds();   // the program has just been started
};

// From the launch until the engine is opened.
Hands* hands = nullptr;

void openNowOrLater(const std::function<bool()>& isQuiet) {
    if (!hands) return;
    if (hands->rest() && isQuiet()) return WebEngine::openBeforeAir();
    Queue::main().after(betweenLooks, [isQuiet] { openNowOrLater(isQuiet); });
}

} // namespace

bool WebEngine::isInstalled() {
    return QFileInfo::exists(modulePath());
}

QString WebEngine::obstacle() {
    if (!isInstalled()) return QStringLiteral("Qt WebEngine is not installed");
    return canIsolatePages() ? QStringLiteral("Qt WebEngine can't be opened")
                             : QStringLiteral("This system does not let web pages be isolated. Allow user namespaces, "
                                              "and start velaCast again.");
}

WebEngine* WebEngine::shared() {
    delete std::exchange(hands, nullptr);
    static WebEngine* const engine = openModule();
    return engine;
}

void WebEngine::openBeforeAir() {
    if (hands) shared();
}

// Its library is large, and from a slow disk it takes seconds. So it is read ahead; only the main thread may open it.
void WebEngine::openWhen(std::function<bool()> isQuiet) {
    if (!isInstalled() || hands) return;
    hands = new Hands(qApp);
    Queue::main().after(betweenLooks, [isQuiet] {
        Queue::global(Queue::Quality::Utility).async([isQuiet] {
            hasSystemProxy();
            canIsolatePages();
            QFile library(QLibraryInfo::path(QLibraryInfo::LibrariesPath) +
                          QStringLiteral("/libQt6WebEngineCore.so.6"));
            std::vector<char> piece(1 << 20);
            if (library.open(QIODevice::ReadOnly | QIODevice::Unbuffered))
                while (library.read(piece.data(), qint64(piece.size())) > 0) {
                }
            Queue::main().async([isQuiet] { openNowOrLater(isQuiet); });
        });
    });
}

} // namespace vela
