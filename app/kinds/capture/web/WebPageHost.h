#pragma once

#include "app/core/show/Reach.h"
#include "platform/capture/PointerShape.h"
#include "platform/frames/PixelBuffer.h"
#include "platform/object/Property.h"
#include "platform/threads/Queue.h"
#include "platform/web/WebPage.h"

#include <QDeadlineTimer>
#include <QUrl>

class QMouseEvent;

namespace vela {

class HYWebBrowserSource;
struct PageClick;

// Holds the page of a web source, off screen unless the browser window has its view, and makes frames of it while the
// source is active: empty ones until there is a page. The last picture stays while the page loads anew, for three
// seconds at most, and while it has failed. Then it is tried again every two seconds, a file in its place once a
// minute. Main thread, but for `reloadURL`.
class WebPageHost : public Object {
public:
    explicit WebPageHost(const Ref<HYWebBrowserSource>& source);
    ~WebPageHost() override;
    static void dispose(Object* object); // on the main thread
    void cleanUp();

    Property<QString> address{this, "address"}; // of the last page that arrived
    Property<bool> canGoBack{this, "canGoBack"}, canGoForward{this, "canGoForward"};
    Property<QString> failure{this, "failure"}; // empty while all is well
    // The server that wants a name and a password before it shows the page; empty without one.
    Property<QString> loginServer{this, "loginServer"};
    void signIn(const WebPage::Login& login);
    // What the page has asked the user, who hasn't answered yet. It can't wait for him, and has been told no.
    Property<QString> question{this, "question"};
    // The page is told yes when it asks that the next time.
    void agreeToQuestion();

    // Made when first asked for. Null without a web engine, and after `cleanUp`.
    WebPage* page();
    // Soon, and once however often it is asked: the source's current address, else its start address.
    void reloadURL();
    // As a user types it; what is no address loads nothing, and neither does one that is held back.
    void reloadWithWebPageUrl(const QString& text);
    // What opening the address reaches beyond the web: a file, or a server on this machine. Else it is harmless.
    static Reach reachOf(const QString& text);
    void refreshWebsite();
    // Takes the page back from the browser window, and leaves the pointer there.
    void startOffScreenRendering();
    void postMouseEvent(const PageClick& click);

    // The user's mouse over the page. False keeps the event from it.
    std::function<bool(const QMouseEvent&)> onMouse;

protected:
    void setup() override;

private:
    // All that a picture depends on.
    struct Motif {
        quint64 pictureNumber = 0;
        QRect area;
        std::optional<QPointF> pointer;
        uint32_t pointerShape = 0;
        bool operator==(const Motif&) const = default;
    };

    void connectPage();
    void load(const Granted<QUrl>& url);
    void loadAgain();
    std::optional<WebPage::Login> loginFor(const QUrl& url);
    void askForLogin();
    bool answer(const QString& question);
    void documentDidArrive();
    void clearBackground();
    void didFinishNavigation();
    void didFail(const QString& reason);
    void updateHistory();
    void updateSize();
    void updateTimers();
    void takeSnapshot();
    PixelBufferRef photograph(const Motif& motif) const;

    const Weak<HYWebBrowserSource> source_;
    std::unique_ptr<WebPage> page_;
    std::vector<Token> observers_;
    std::atomic<bool> isReloadWanted_ = false;
    std::optional<Granted<QUrl>> wanted_; // where the page is, or is going
    QUrl underWay_;                       // the same, after redirections
    QHash<QUrl, WebPage::Login> loginsGiven_;
    QString agreedTo_;
    QDeadlineTimer answersComposition_{0};
    bool isLoading_ = false, awaitsRetry_ = false;
    Timer snapshotTimer_, retryTimer_;
    Seconds timeToRetry_{0};
    QDeadlineTimer settling_{0}; // until then the page is not fit to be seen; forever after a failure
    std::optional<QPointF> pointer_;
    PointerShape pointerShape_;
    QDeadlineTimer pointerMoves_{0}; // the page answers a move with another shape a little later
    Motif motif_;
    PixelBufferRef picture_;
};

} // namespace vela
