#include "platform/web/engine/Engine.h"

#include "platform/web/engine/EnginePage.h"

#include <QCoreApplication>
#include <QDir>
#include <QLoggingCategory>
#include <QQuickWindow>
#include <QWebEngineProfile>
#include <QWebEngineUrlRequestInterceptor>

namespace vela {

namespace {

// Keeps what comes from the web away from this machine. Other than the page's own guard it also sees what workers want,
// which go on without their page.
class MachineGuard final : public QWebEngineUrlRequestInterceptor {
public:
    explicit MachineGuard(bool (*isOfTheWeb)(const QUrl&)) : isOfTheWeb_(isOfTheWeb) {}

private:
    void interceptRequest(QWebEngineUrlRequestInfo& info) override {
        const QUrl initiator = info.initiator();
        if (!initiator.isEmpty() && isOfTheWeb_(initiator) && !isOfTheWeb_(info.requestUrl())) info.block(true);
    }

    bool (*const isOfTheWeb_)(const QUrl&);
};

} // namespace

Engine::Engine(const QString& folder, bool (*isOfTheWeb)(const QUrl&))
    : folder_(folder), guard_(std::make_unique<MachineGuard>(isOfTheWeb)) {
    // Pictures are needed in memory, also where there is no graphics card or no display.
    QQuickWindow::setGraphicsApi(QSGRendererInterface::Software);
    QLoggingCategory::setFilterRules(QStringLiteral("qt.webenginecontext.info=false")); // a page about OpenGL
    QDir().mkpath(folder_);
    QFile::setPermissions(folder_, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    for (const QString& name : QDir(folder_).entryList(QDir::Dirs)) generation_ = std::max(generation_, name.toInt());
    removeEarlierFolders(); // a profile may still write a little after its end
    openProfile();
}

void Engine::openProfile() {
    const QString name = QString::number(generation_), path = folder_ + u'/' + name;
    QDir().mkpath(path);
    profile_ = guarded(std::make_shared<QWebEngineProfile>(name));
    profile_->setPersistentStoragePath(path);
    profile_->setCachePath(path + QStringLiteral("/Cache"));
}

std::shared_ptr<QWebEngineProfile> Engine::guarded(std::shared_ptr<QWebEngineProfile> profile) {
    profile->setUrlRequestInterceptor(guard_.get());
    return profile;
}

void Engine::removeEarlierFolders() const {
    for (const QFileInfo& entry : QDir(folder_).entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot | QDir::NoSymLinks))
        if (entry.fileName().toInt() < generation_) QDir(entry.filePath()).removeRecursively();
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

WebEngine* velaStartWebEngine(const QString& folder, bool (*isOfTheWeb)(const QUrl&)) {
    static Engine* const engine = new Engine(folder, isOfTheWeb);
    qAddPostRoutine([] { engine->shutDown(); }); // runs before Qt's own, which the first profile has added
    return engine;
}

} // namespace vela
