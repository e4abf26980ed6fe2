#include "platform/web/engine/Engine.h"

#include "platform/web/engine/EnginePage.h"

#include <QCoreApplication>
#include <QDir>
#include <QLoggingCategory>
#include <QQuickWindow>
#include <QThreadPool>
#include <QWebEngineProfile>
#include <QWebEngineUrlRequestInterceptor>

namespace vela {

namespace {

constexpr const char* flagsVariable = "QTWEBENGINE_CHROMIUM_FLAGS";

// Keeps what comes from the web away from this machine. Other than the page's own guard it also sees what workers want,
// which go on without their page.
class MachineGuard final : public QWebEngineUrlRequestInterceptor {
public:
    explicit MachineGuard(const Engine& engine) : engine_(engine) {}

private:
    void interceptRequest(QWebEngineUrlRequestInfo& info) override {
        const QUrl from = info.initiator(); // without a scheme for a page that has no origin, and empty for the user
        const bool isFromHere = !from.scheme().isEmpty() && !engine_.setup.isOfTheWeb(from);
        if (!from.isEmpty() && !engine_.mayReach(info.requestUrl(), isFromHere)) info.block(true);
    }

    const Engine& engine_;
};

} // namespace

Engine::Engine(const WebEngineSetup& setup) : setup(setup), guard_(std::make_unique<MachineGuard>(*this)) {
    const QByteArray flags = qgetenv(flagsVariable);
    if (setup.proxyPort)
        qputenv(flagsVariable, flags + " --proxy-server=socks5://127.0.0.1:" + QByteArray::number(setup.proxyPort) +
                                   " --proxy-bypass-list=<-loopback>");
    // Pictures are needed in memory, also where there is no graphics card or no display.
    QQuickWindow::setGraphicsApi(QSGRendererInterface::Software);
    QLoggingCategory::setFilterRules(QStringLiteral("qt.webenginecontext.info=false")); // a page about OpenGL
    QDir().mkpath(setup.folder);
    QFile::setPermissions(setup.folder, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    for (const QString& name : QDir(setup.folder).entryList(QDir::Dirs))
        generation_ = std::max(generation_, name.toInt());
    removeEarlierFolders(); // a profile may still write a little after its end
    openProfile();
    // The first profile has read it. A browser that we start must not.
    flags.isEmpty() ? qunsetenv(flagsVariable) : qputenv(flagsVariable, flags);
}

bool Engine::mayReach(const QUrl& url, bool isFromHere) const {
    if (setup.isOfTheWeb(url)) return true;
    if (isFromHere) setup.openPort(url.port(url.scheme() == "https" || url.scheme() == "wss" ? 443 : 80));
    return isFromHere;
}

void Engine::openProfile() {
    const QString name = QString::number(generation_), path = setup.folder + u'/' + name;
    QDir().mkpath(path);
    profile_ = guarded(std::make_shared<QWebEngineProfile>(name));
    profile_->setPersistentStoragePath(path);
    profile_->setCachePath(path + QStringLiteral("/Cache"));
    // Most logins last until the browser ends. Here that may be a crash in the middle of a show.
    profile_->setPersistentCookiesPolicy(QWebEngineProfile::ForcePersistentCookies);
}

std::shared_ptr<QWebEngineProfile> Engine::guarded(std::shared_ptr<QWebEngineProfile> profile) {
    profile->setUrlRequestInterceptor(guard_.get());
    return profile;
}

// On another thread, as a cache has thousands of files.
void Engine::removeEarlierFolders() const {
    QThreadPool::globalInstance()->start([folder = setup.folder, current = generation_] {
        for (const QFileInfo& entry : QDir(folder).entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot | QDir::NoSymLinks))
            if (entry.fileName().toInt() < current) QDir(entry.filePath()).removeRecursively();
    });
}

std::unique_ptr<WebPage> Engine::makePage(const WebPage::Options& options) {
    return std::make_unique<EnginePage>(
        *this, options.isPrivate ? guarded(std::make_shared<QWebEngineProfile>()) : profile_, options);
}

void Engine::removeAllSiteData() {
    ++generation_;
    openProfile();
    for (EnginePage* page : std::as_const(pages))
        if (!page->isPrivate()) page->moveTo(profile_);
    removeEarlierFolders();
}

void Engine::shutDown() {
    for (EnginePage* page : std::as_const(pages)) page->close();
    profile_.reset();
}

WebEngine* velaStartWebEngine(const WebEngineSetup& setup) {
    static Engine* const engine = new Engine(setup);
    qAddPostRoutine([] { engine->shutDown(); }); // runs before Qt's own, which the first profile has added
    return engine;
}

} // namespace vela
