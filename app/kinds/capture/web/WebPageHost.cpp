#include "app/kinds/capture/web/WebPageHost.h"

#include "app/base/shell/events/Troubles.h"
#include "app/core/rendering/NMVideoFrame.h"
#include "app/kinds/capture/web/HYWebBrowserSource.h"
#include "app/kinds/capture/web/PageClick.h"
#include "platform/data/Secrets.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"
#include "platform/ui/ViewController.h"
#include "platform/web/WebAddress.h"
#include "platform/web/WebEngine.h"

#include <QMouseEvent>
#include <QPainter>

namespace vela {

namespace {

constexpr Seconds snapshotInterval{1.0 / 60}, retryInterval{2}, slowRetryInterval{60};
constexpr int settlingMilliseconds = 300, longestLoadMilliseconds = 3000, clickMilliseconds = 5000;
const QString SignedIn = QStringLiteral("WebPageHostSignedIn");

void drawPointer(QImage& picture, const QPointF& tip, const PointerShape& shape) {
    if (!shape.image().isNull()) return QPainter(&picture).drawImage(tip - shape.tip(), shape.image());
    static const QPolygonF arrow({{0, 0}, {0, 17}, {4, 13.5}, {7, 20}, {10, 18.5}, {7, 12.5}, {12, 12.5}});
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::white);
    painter.setBrush(Qt::black);
    painter.drawPolygon(arrow.translated(tip));
}

PixelBufferRef emptyPicture(QSize size) {
    QImage nothing(size, QImage::Format_ARGB32_Premultiplied);
    nothing.fill(Qt::transparent);
    return PixelBuffer::fromImage(nothing);
}

} // namespace

WebPageHost::WebPageHost(const Ref<HYWebBrowserSource>& source) : source_(source) {}

WebPageHost::~WebPageHost() = default;

void WebPageHost::dispose(Object* object) {
    ViewController::dispose(object);
}

void WebPageHost::setup() {
    Object::setup();
    const auto follow = [this](const QString& key, void (WebPageHost::*update)()) {
        observers_.push_back(source_.lock()->observe(this, key, New | Old, [this, update](const Change& change) {
            if (change.oldValue != change.newValue)
                Queue::main().async([self = refOf(this), update] { (self.get()->*update)(); });
        }));
    };
    observers_.push_back(failure.observe(this, [this](const QString& reason) {
        if (!reason.isEmpty()) settling_ = QDeadlineTimer(QDeadlineTimer::Forever);
        const auto source = source_.lock();
        if (!source) return;
        Trouble trouble{.text = reason, .weight = Trouble::Weight::Error};
        if (!loginServer().isEmpty() && source->logins().areLocked())
            trouble = {.text =
                           QStringLiteral("The login for %1 is locked in the desktop's key ring").arg(loginServer()),
                       .weight = Trouble::Weight::Error,
                       .remedy = "Unlock",
                       .mend = [] { Secrets::shared().askToUnlock(); }};
        source->troubles->tell("page", trouble);
    }));
    follow("active", &WebPageHost::updateTimers);
    follow("originalWebViewSize", &WebPageHost::updateSize);
    follow("isWebsiteBackgroundTransparent", &WebPageHost::refreshWebsite); // only that undoes our script
    observers_.push_back(NotificationCenter::shared().observe(this, SignedIn, nullptr, [this](Notification&) {
        if (!loginServer().isEmpty()) loadAgain(); // perhaps with the same login
    }));
    const auto openLogins = [this](Notification&) {
        const auto source = source_.lock();
        if (!source || !source->logins().areLocked()) return;
        source->logins().open(source->logins().seal());
        if (!loginServer().isEmpty()) loadAgain();
    };
    observers_.push_back(
        NotificationCenter::shared().observe(this, SecretsDidOpenNotification, nullptr, openLogins, Queue::main()));
}

void WebPageHost::cleanUp() {
    observers_.clear();
    page_.reset();
    updateTimers();
}

WebPage* WebPageHost::page() {
    const auto source = source_.lock();
    if (page_ || !source || source->isCleanedUp() || !WebEngine::shared()) return page_.get();
    page_ = WebEngine::shared()->makePage({.isTransparent = true, .isMuted = true});
    connectPage();
    updateSize();
    page_->showOffScreen();
    updateTimers();
    return page_.get();
}

void WebPageHost::connectPage() {
    page_->onNavigation = [this](const Granted<QUrl>& url, bool isRedirect) {
        underWay_ = *url;
        if (isRedirect) return true;
        wanted_ = url;
        loginServer = QString(); // the user may have gone back, or on to another page
        question = agreedTo_ = QString();
        return true;
    };
    page_->onHistoryChange = [this] { updateHistory(); };
    page_->onDocument = [this] { documentDidArrive(); };
    page_->onFinish = [this] { didFinishNavigation(); };
    page_->onLogin = [this](const QUrl& url) { return loginFor(url); };
    page_->onFailure = [this](const QString& reason) { didFail(reason); };
    page_->onQuestion = [this](const QString& text) { return answer(text); };
    page_->onMouse = [this](const QMouseEvent& event) {
        if (event.type() == QEvent::MouseButtonPress) answersComposition_.setRemainingTime(0);
        pointer_ = event.position();
        pointerMoves_.setRemainingTime(300);
        return !onMouse || onMouse(event);
    };
}

void WebPageHost::startOffScreenRendering() {
    pointer_.reset();
    question = agreedTo_ = QString();
    if (page_) page_->showOffScreen();
}

void WebPageHost::updateSize() {
    if (const auto source = source_.lock(); source && page_) page_->view()->resize(source->originalWebViewSize());
}

// ---- Loading

Reach WebPageHost::reachOf(const QString& text) {
    const QString address = withoutLogin(text.trimmed());
    const QUrl url = webAddressFromText(address);
    if (url.isEmpty() || isOfTheWeb(url)) return Reach::harmless();
    return {QStringLiteral("Open the page"), address};
}

void WebPageHost::reloadURL() {
    if (isReloadWanted_.exchange(true)) return;
    Queue::main().async([self = refOf(this)] {
        self->isReloadWanted_ = false;
        if (const auto source = self->source_.lock())
            self->reloadWithWebPageUrl(source->currentURL().isEmpty() ? source->websiteURL() : source->currentURL());
    });
}

void WebPageHost::reloadWithWebPageUrl(const QString& text) {
    const auto source = source_.lock();
    if (!source) return;
    const QString address = source->logins().takeFrom(text);
    const QUrl url = webAddressFromText(address);
    if (url.isValid() && !WebEngine::shared()) failure = WebEngine::obstacle();
    if (!url.isValid() || !page()) return;
    const auto allowed = Reach::grant(source->show(), {reachOf(address)}, url);
    if (!allowed) {
        awaitsRetry_ = false;
        failure = QStringLiteral("This page is on your computer, and its address was not typed here.");
        return;
    }
    failure = QString();
    load(*allowed);
}

void WebPageHost::loadAgain() {
    if (wanted_) load(*wanted_);
}

void WebPageHost::load(const Granted<QUrl>& url) {
    wanted_ = url;
    underWay_ = *url;
    loginsGiven_.clear();
    loginServer = QString();
    isLoading_ = true;
    awaitsRetry_ = false;
    updateTimers();
    page_->load(url);
}

// ---- Signing in

std::optional<WebPage::Login> WebPageHost::loginFor(const QUrl& url) {
    const auto source = source_.lock();
    if (!source) return std::nullopt;
    auto login = source->logins().find(url);
    const bool isPage = url.matches(underWay_, QUrl::RemoveFragment);
    if (login && loginsGiven_.contains(url) && loginsGiven_[url] == *login) {
        if (!isPage) return std::nullopt;     // the server keeps that part for others
        source->logins().forget(url, *login); // it was wrong
        login = source->logins().find(url);   // the user may have told another page the right one since
    }
    if (login) loginsGiven_.insert(url, *login);
    // What a page brings along from elsewhere asks nobody.
    if (!login && isPage) Queue::main().async([self = refOf(this)] { self->askForLogin(); });
    return login;
}

void WebPageHost::askForLogin() {
    const auto source = source_.lock();
    if (!page_ || !source) return;
    page_->stop();
    if (source->logins().find(underWay_)) return loadAgain(); // the user has told another page meanwhile
    isLoading_ = awaitsRetry_ = false;
    loginServer = PageLogins::serverOf(underWay_);
    failure = QString(loginsGiven_.contains(underWay_)
                          ? "%1 has refused the name and the password. Open the browser to sign in."
                          : "%1 asks for a name and a password. Open the browser to sign in.")
                  .arg(loginServer());
    updateTimers();
}

void WebPageHost::signIn(const WebPage::Login& login) {
    if (const auto source = source_.lock()) source->logins().keep(underWay_, login);
    loadAgain();
    NotificationCenter::shared().post(SignedIn, this);
}

// ---- Questions

// Behind the click of a composition is nobody who could answer.
bool WebPageHost::answer(const QString& text) {
    const QString agreed = std::exchange(agreedTo_, QString());
    if (!answersComposition_.hasExpired() || (!agreed.isEmpty() && agreed == text)) return true;
    Queue::main().async([self = refOf(this), text] { self->question = text; });
    return false;
}

void WebPageHost::agreeToQuestion() {
    agreedTo_ = question;
    question = QString();
}

void WebPageHost::refreshWebsite() {
    if (!page_) return;
    if (awaitsRetry_ || !loginServer().isEmpty())
        loadAgain();
    else if (!isLoading_)
        page_->reload();
}

// Whether it is a page or what a broken server shows is told only when all of it has come.
void WebPageHost::documentDidArrive() {
    const bool isFirstSinceFailure = settling_.isForever() && failure().isEmpty();
    if (settling_.hasExpired() || isFirstSinceFailure) settling_.setRemainingTime(longestLoadMilliseconds);
    clearBackground();
}

void WebPageHost::clearBackground() {
    const auto source = source_.lock();
    if (!source || !source->isWebsiteBackgroundTransparent()) return;
    page_->evaluate(R"((function clear() {
        if (document.body) document.body.style = document.body.style.cssText + ";background: transparent !important;";
        else if (document.readyState == "loading") requestAnimationFrame(clear);
    })();)");
}

void WebPageHost::didFinishNavigation() {
    if (!loginServer().isEmpty()) return; // it is what the server shows those who don't sign in
    isLoading_ = awaitsRetry_ = false;
    if (!settling_.hasExpired()) settling_.setRemainingTime(settlingMilliseconds); // it is not painted at once
    failure = QString();
    updateTimers();
    updateHistory();
    const auto source = source_.lock();
    if (source) (void)source->logins().find(underWay_); // one that another page was asked for is saved with this, too
    clearBackground();
}

void WebPageHost::didFail(const QString& reason) {
    if (!loginServer().isEmpty()) return; // it was stopped
    const auto source = source_.lock();
    if (source && failure().isEmpty())
        velaLog(LogSources, 1, QStringLiteral("The web page of \"%1\" failed. %2").arg(source->name(), reason));
    isLoading_ = false;
    awaitsRetry_ = wanted_ && (*wanted_)->isValid();
    failure = reason;
    updateTimers();
}

void WebPageHost::updateHistory() {
    canGoBack = page_->canGoBack();
    canGoForward = page_->canGoForward();
    // On the way, and after a failure, the engine tells addresses that nobody wants to keep.
    if (isLoading_ || !failure().isEmpty()) return;
    address = page_->url().toString(QUrl::FullyEncoded);
}

void WebPageHost::postMouseEvent(const PageClick& click) {
    if (!page_) return;
    const QSizeF size = page_->view()->size();
    const QPointF place(std::min(click.place.x() * size.width(), size.width() - 1),
                        std::min(click.place.y() * size.height(), size.height() - 1));
    answersComposition_.setRemainingTime(clickMilliseconds);
    page_->sendMouseButton(click.isDown, place, click.button, click.modifiers);
}

// ---- Frames

void WebPageHost::updateTimers() {
    const auto source = source_.lock();
    const bool isActive = source && source->active();
    if (!isActive) {
        snapshotTimer_.cancel();
        picture_ = nullptr;
    } else if (!snapshotTimer_.isActive()) {
        snapshotTimer_ = Timer(
            Queue::main(), snapshotInterval, [this] { takeSnapshot(); }, Seconds(0));
    }
    const Seconds interval = isActive && failure() != WebPage::IsFile ? retryInterval : slowRetryInterval;
    if (!page_ || !awaitsRetry_)
        retryTimer_.cancel();
    else if (std::exchange(timeToRetry_, interval) != interval || !retryTimer_.isActive())
        retryTimer_ = Timer::once(Queue::main(), interval, [this] { loadAgain(); });
}

void WebPageHost::takeSnapshot() {
    const auto source = source_.lock();
    if (!source || !source->active()) return;
    const CropEdges edges = source->isWebsiteCroppingEnabled() ? source->cropEdges() : CropEdges();
    const bool hasPointer = source->isWebsiteMouseRenderingEnabled();
    if (hasPointer && !pointerMoves_.hasExpired()) pointerShape_.update();
    const Motif motif{page_ ? page_->pictureNumber() : 0, edges.visibleArea(source->originalWebViewSize()),
                      hasPointer ? pointer_ : std::nullopt, pointerShape_.serial()};
    if (motif.area.width() <= 1 || motif.area.height() <= 1) return;
    // The end of a renderer is told later than it leaves the page empty.
    const bool isFit = picture_ ? settling_.hasExpired() : !settling_.isForever();
    const bool isThere = page_ && isFit && page_->rendererProcess() > 0;
    if (isThere && (!picture_ || motif != motif_)) {
        picture_ = photograph(motif);
        motif_ = motif;
    }
    // What has not come covers nothing. Without a picture it would get a placeholder.
    if (!picture_) {
        picture_ = emptyPicture(motif.area.size());
        motif_ = Motif();
    }
    if (!picture_) return;
    const auto frame = std::make_shared<NMCoreVideoFrame>(picture_);
    frame->setPresentationTimestamp(MediaTime(int64_t(hostSeconds() * 1000), 1000));
    source->setVideoFrameAndApplyFilter(frame);
}

PixelBufferRef WebPageHost::photograph(const Motif& motif) const {
    const auto buffer = PixelBuffer::create(motif.area.size());
    if (!buffer) return nullptr;
    QImage picture(buffer->bytes(), buffer->width(), buffer->height(), buffer->bytesPerRow(),
                   QImage::Format_ARGB32_Premultiplied);
    picture.fill(Qt::transparent);
    page_->draw(picture, motif.area.topLeft());
    if (motif.pointer) drawPointer(picture, *motif.pointer - motif.area.topLeft(), pointerShape_);
    return buffer;
}

} // namespace vela
