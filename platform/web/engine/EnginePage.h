#pragma once

#include "platform/web/engine/Engine.h"

#include <QPointer>
#include <QTimer>
#include <map>

class QQuickWidget;
class QWebEngineLoadingInfo;
class QWebEngineView;

namespace vela {

class GuardedPage;

// A web page of the `Engine`.
class EnginePage final : public QObject, public WebPage {
public:
    EnginePage(Engine& engine, const ProfileRef& profile, const Options& options);
    ~EnginePage() override;

    bool isPrivate() const { return options_.isPrivate; }
    // Loads what it shows anew, with other site data.
    void moveTo(const ProfileRef& profile);
    // Lets go of all that is Qt's. Only the destructor may follow.
    void close();
    bool mayReach(const QUrl& url) const { return engine_.mayReach(url, beganHere_); }

    void load(const Granted<QUrl>& url) override;
    void reload() override;
    void stop() override;
    void goBack() override;
    void goForward() override;
    QUrl url() const override;
    bool canGoBack() const override;
    bool canGoForward() const override;
    void evaluate(const QString& script, ScriptHandler handler) override;
    qint64 rendererProcess() const override;

    QWidget* view() override;
    void showOffScreen() override;
    quint64 pictureNumber() const override { return pictureNumber_; }
    void draw(QImage& picture, const QPoint& from) override;
    void sendMouseButton(bool isDown, const QPointF& place, Qt::MouseButton button,
                         Qt::KeyboardModifiers modifiers) override;

private:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void watchSurface(QQuickWidget* surface);
    // The widget in the view that shows the page and takes its input. Each renderer brings its own.
    QQuickWidget* surface() const;
    void keepTransparent(const QColor& behind);
    void connectPage();
    void loadingChanged(const QWebEngineLoadingInfo& info);
    bool isPageInstead(int status) const;
    void fileDidCome();
    void loadPlace();
    void finish();
    void timeIsUp();
    void askForSignOfLife();
    void rendererDidEnd(int code);
    void fail(const QString& reason);
    void answerScript(quint64 number, const QVariant& value, const QString& error);
    void abandonScripts();

    Engine& engine_;
    const Options options_;
    bool beganHere_ = false; // on this machine
    QUrl arrived_;           // the last page that its server had
    ProfileRef profile_;
    std::unique_ptr<GuardedPage> page_;
    QPointer<QWebEngineView> view_;
    std::unique_ptr<QWidget> offScreenWindow_;
    QTimer timeOut_, pulse_;
    int unansweredSigns_ = 0;
    std::map<quint64, ScriptHandler> scripts_;
    quint64 lastScript_ = 0, pictureNumber_ = 0, clickTime_ = 0;
    bool isSendingMouse_ = false;
};

} // namespace vela
