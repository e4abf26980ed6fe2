#include "app/remote/control/surfaces/HYRemoteSurfaceWebViewInteractor.h"

#include "app/core/show/HYShowController.h"
#include "app/core/show/Show.h"
#include "app/remote/HYHTTPSecurityProvider.h"
#include "app/remote/HYHTTPServer.h"
#include "app/remote/control/surfaces/HYRemoteSurfaceManager.h"
#include "app/remote/control/surfaces/PrintLine.h"
#include "app/remote/server/RemoteExchange.h"
#include "platform/data/Json.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/MainThread.h"
#include "platform/web/WebEngine.h"

namespace vela {

namespace {

using Interactor = HYRemoteSurfaceWebViewInteractor;

const QString HandlerName = QStringLiteral("remoteSurfaceInteractor");

QString describe(const QVariant& value) {
    return QString::fromUtf8(writeJson(QVariantList{value}).valueOr("[undefined]").mid(1).chopped(1));
}

QString startScript() {
    const QString hash = HYHTTPSecurityProvider::shared().hashedPassword();
    return "window.velaCastPanel = '" + QString::fromLatin1(panelPass()) + "';" +
           (hash.isEmpty() ? hash : "window.velaCastPasswordSHA256 = '" + hash + "';");
}

// The buttons that the page names; none unless it is a list of dictionaries.
std::optional<QList<HYRemoteSurface::Button>> buttonsFrom(const QVariant& result) {
    const auto list = listValue(result);
    if (!list) return {};
    QList<HYRemoteSurface::Button> buttons;
    for (const QVariant& entry : *list) {
        const auto dictionary = mapValue(entry);
        if (!dictionary) return {};
        if (const auto button = HYRemoteSurface::Button::fromDictionary(*dictionary)) buttons.append(*button);
    }
    return buttons;
}

} // namespace

Interactor::HYRemoteSurfaceWebViewInteractor(const Ref<HYRemoteSurface>& surface) : surface_(surface) {}

Interactor::~HYRemoteSurfaceWebViewInteractor() {
    dropWebView();
}

void Interactor::setup() {
    const auto reload = [weak = weakOf(this)](auto&) {
        dispatch_async_to_main_if_needed([weak] {
            if (const auto self = weak.lock(); self && !self->tokens_.empty()) self->setupWebviewAfter(Seconds(0));
        });
    };
    // Nobody would put out a key whose layer goes off air from then on.
    const auto goDark = [weak = surface_](auto&) {
        dispatch_async_to_main_if_needed([weak] {
            if (const auto surface = weak.lock()) surface->setButtons({});
        });
    };
    for (const QString& name : {HYHTTPServerDidStartNotification, HYHTTPServerDidStopNotification})
        tokens_.push_back(NotificationCenter::shared().observe(name, reload));
    tokens_.push_back(NotificationCenter::shared().observe(HYHTTPServerDidStopNotification, goDark));
    tokens_.push_back(HYHTTPSecurityProvider::shared().observe(this, "password", reload));
    const auto manager = surface_.lock()->manager.lock();
    if (const auto show = manager ? manager->show() : nullptr)
        tokens_.push_back(show->observe(this, "uniqueIdentifier", reload));
    setupWebviewAfter(Seconds(0));
}

void Interactor::stop() {
    tokens_.clear();
    reload_ = {};
    dropWebView();
}

void Interactor::setupWebviewAfter(Seconds delay) {
    dropWebView();
    reload_ = Timer::once(Queue::main(), delay, [weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->setupWebview();
    });
}

void Interactor::setupWebview() {
    const auto surface = surface_.lock();
    const QUrl address = surface ? surface->httpURL() : QUrl();
    WebEngine* const engine = address.isEmpty() ? nullptr : WebEngine::shared();
    if (!engine) return;
    webView_ = engine->makePage(
        {.isPrivate = true, .isMuted = true, .messageHandler = HandlerName, .startScript = startScript()});
    webView_->onMessage = [weak = weakOf(this)](const QVariant& body) {
        if (const auto self = weak.lock()) self->didReceive(body);
    };
    webView_->onFailure = [weak = weakOf(this)](const QString&) {
        if (const auto self = weak.lock()) self->setupWebviewAfter(Seconds(2));
    };
    webView_->load(Granted<QUrl>::ofProgram(address));
}

// The page goes on a later turn, as it may be calling.
void Interactor::dropWebView() {
    if (webView_) Queue::main().async([page = std::exchange(webView_, nullptr)] {});
    tellShow({});
}

void Interactor::didReceive(const QVariant& body) {
    const auto type = stringValue(body.toMap().value("type"));
    if (!type)
        printLine("Received unhandled message from remote surface web view: " + HandlerName + ", " + describe(body));
    else if (*type == "navigationFinished" || *type == "buttonsChanged")
        fetchButtons();
    else if (*type == "notice")
        tellShow(body.toMap().value("text").toString());
    else
        printLine("Received unhandled message type from remote surface web view: " + *type);
}

void Interactor::tellShow(const QString& refusal) const {
    const auto surface = surface_.lock();
    const auto manager = surface ? surface->manager.lock() : nullptr;
    const auto show = manager ? manager->show() : nullptr;
    if (!show || !show->showController) return;
    const QString text = refusal.isEmpty() ? "" : "The button of a panel did nothing. " + refusal;
    show->showController->troubles->tell("panel " + surface->identifier, {.text = text, .kind = Trouble::Kind::Event});
}

void Interactor::fetchButtons() {
    const QString script = QStringLiteral("window.velaCastGetSurfaceButtons()");
    evaluate(script, [weak = surface_, script](const QVariant& result) {
        const auto buttons = buttonsFrom(result);
        if (!buttons) return printLine("Unexpected result from evaluating '" + script + "': " + describe(result));
        if (const auto surface = weak.lock()) surface->setButtons(*buttons);
    });
}

void Interactor::pressButtonAt(qint64 x, qint64 y) {
    evaluate(QStringLiteral("window.velaCastPressSurfaceButtonAt(%1, %2);").arg(x).arg(y));
}

void Interactor::evaluate(const QString& script, std::function<void(const QVariant&)> succeeded) {
    if (!webView_) return;
    webView_->evaluate(script, [=, weak = weakOf(this), page = webView_.get()](auto& result, const QString& error) {
        const auto self = weak.lock();
        if (!self || self->webView_.get() != page) return;
        if (!error.isEmpty()) return printLine("Error evaluating '" + script + "': " + error);
        if (succeeded) succeeded(result);
    });
}

} // namespace vela
