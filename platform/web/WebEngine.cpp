#include "web/WebEngine.h"

#include "data/Bundle.h"
#include "data/Folders.h"
#include "threads/Log.h"

#include <QFileInfo>
#include <QLibrary>
#include <unistd.h>

namespace vela {

namespace {

QString modulePath() {
    return Bundle::main().path() + QStringLiteral("/Modules/WebEngine.so");
}

WebEngine* openModule() {
    // The engine refuses to run as root with its sandbox. Everybody else keeps it.
    if (geteuid() == 0) qputenv("QTWEBENGINE_DISABLE_SANDBOX", "1");
    QLibrary module(modulePath());
    if (const auto start = reinterpret_cast<decltype(&velaStartWebEngine)>(module.resolve("velaStartWebEngine")))
        return start(applicationSupportFolder() + QStringLiteral("/WebData"));
    velaLog(LogGeneral, 1, QStringLiteral("Web pages can't be shown: %1").arg(module.errorString()));
    return nullptr;
}

} // namespace

bool WebEngine::isInstalled() {
    return QFileInfo::exists(modulePath());
}

WebEngine* WebEngine::shared() {
    static WebEngine* const engine = openModule();
    return engine;
}

} // namespace vela
