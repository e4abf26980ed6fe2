#include "platform/web/engine/GuardedPage.h"

#include "platform/web/engine/EnginePage.h"

#include <QColor>
#include <QCoreApplication>
#include <QJsonArray>
#include <QJsonDocument>
#include <QUuid>
#include <QWebEngineScript>
#include <QWebEngineScriptCollection>
#include <QWebEngineSettings>
#include <QWebEngineUrlRequestInterceptor>

namespace vela {

class GuardedPage::RequestGuard final : public QWebEngineUrlRequestInterceptor {
public:
    explicit RequestGuard(const EnginePage& owner) : owner_(owner) {}

private:
    void interceptRequest(QWebEngineUrlRequestInfo& info) override {
        if (!owner_.mayReach(info.requestUrl())) info.block(true);
    }

    const EnginePage& owner_;
};

GuardedPage::GuardedPage(QWebEngineProfile* profile, const WebPage::Options& options, EnginePage& owner)
    : QWebEnginePage(profile),
      owner_(owner),
      guard_(std::make_unique<RequestGuard>(owner)),
      mark_(QUuid::createUuid().toString(QUuid::Id128)) {
    setUrlRequestInterceptor(guard_.get());
    settings()->setAttribute(QWebEngineSettings::LocalContentCanAccessFileUrls, false);
    settings()->setAttribute(QWebEngineSettings::ErrorPageEnabled, false);
    settings()->setAttribute(QWebEngineSettings::PlaybackRequiresUserGesture, !options.isMuted);
    settings()->setUnknownUrlSchemePolicy(QWebEngineSettings::DisallowUnknownUrlSchemes);
    if (options.isTransparent) setBackgroundColor(Qt::transparent);
    connect(this, &QWebEnginePage::renderProcessTerminated, this, [this] {
        hasLostRenderer_ = true;
        hasDocument = false;
    });
    setAudioMuted(options.isMuted);
    connect(this, &QWebEnginePage::featurePermissionRequested, this, [this](const QUrl& origin, Feature feature) {
        setFeaturePermission(origin, feature, PermissionDeniedByUser);
    });

    addScript(QStringLiteral("console.debug('%1')").arg(mark_), QWebEngineScript::ApplicationWorld);
    if (!options.startScript.isEmpty()) addScript(options.startScript, QWebEngineScript::MainWorld);
    if (options.messageHandler.isEmpty()) return;
    addScript(QStringLiteral("{ const write = console.debug;"
                             "window['%1'] = {postMessage(body) { write('%2' + JSON.stringify([body])); }}; }")
                  .arg(options.messageHandler, mark_),
              QWebEngineScript::MainWorld);
}

GuardedPage::~GuardedPage() {
    setUrlRequestInterceptor(nullptr);
}

void GuardedPage::addScript(const QString& source, quint32 world) {
    QWebEngineScript script;
    script.setSourceCode(source);
    script.setWorldId(world);
    script.setInjectionPoint(QWebEngineScript::DocumentCreation);
    scripts().insert(script);
}

void GuardedPage::documentDidArrive() {
    hasDocument = true;
    if (owner_.onDocument) owner_.onDocument();
    if (!std::exchange(hasLostRenderer_, false)) return;
    // Qt tells the next renderer of a transparent background only when that changes.
    const QColor background = backgroundColor();
    setBackgroundColor(Qt::white);
    setBackgroundColor(background);
}

bool GuardedPage::acceptNavigationRequest(const QUrl& url, NavigationType type, bool isMainFrame) {
    if (!owner_.mayReach(url)) return false;
    return !isMainFrame || !owner_.onNavigation ||
           owner_.onNavigation(Granted<QUrl>::ofProgram(url), type == NavigationTypeRedirect);
}

// Qt also asks here whether a page may be left that wants to be asked before. It always may.
bool GuardedPage::javaScriptConfirm(const QUrl&, const QString& question) {
    static const QString leaving = QCoreApplication::translate(
        "QWebEnginePage", "Are you sure you want to leave this page? Changes that you made may not be saved.");
    return question == leaving || (owner_.onQuestion && owner_.onQuestion(question));
}

void GuardedPage::javaScriptConsoleMessage(JavaScriptConsoleMessageLevel, const QString& text, int, const QString&) {
    if (text == mark_)
        documentDidArrive();
    else if (text.startsWith(mark_) && owner_.onMessage)
        owner_.onMessage(QJsonDocument::fromJson(text.mid(mark_.size()).toUtf8()).array().at(0).toVariant());
}

} // namespace vela
