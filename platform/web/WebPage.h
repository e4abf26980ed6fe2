#pragma once

#include "platform/object/Granted.h"

#include <QUrl>
#include <QVariant>
#include <functional>
#include <memory>
#include <optional>

class QImage;
class QMouseEvent;
class QRect;
class QSize;
class QWidget;

namespace vela {

// One web page, made by the `WebEngine`: without a view, off screen, or in a window. Main thread only.
//
// A page opens no dialog, menu or other program, downloads nothing, reads no files and gets no camera or microphone.
// It reaches this machine only after a `load` of an address on it. No handler is called once it is gone; a handler that
// wants it gone does so later, from the main queue.
class WebPage {
public:
    struct Options {
        bool isPrivate = false;     // cookies and all else that sites store last only as long as the page
        bool isTransparent = false; // no white behind what the page paints
        bool isMuted = false;
        // With a name, scripts of the page can call `window.<name>.postMessage(body)`; see `onMessage`.
        QString messageHandler;
        QString startScript;     // runs in each document of the main frame, of whatever site, before its own scripts
        double timeOut = 60;     // seconds in which a server has to answer a `load`
        double longestHang = 20; // seconds after which a renderer that gives no sign of life is ended
    };
    // The error is empty when the script ran.
    using ScriptHandler = std::function<void(const QVariant& value, const QString& error)>;
    struct Login {
        QString name, password;
        bool operator==(const Login&) const = default;
    };

    virtual ~WebPage() = default;

    virtual void load(const Granted<QUrl>& url) = 0;
    virtual void reload() = 0;
    virtual void stop() = 0; // no handler is called for what was being loaded
    virtual void goBack() = 0;
    virtual void goForward() = 0;
    virtual QUrl url() const = 0;
    virtual bool canGoBack() const = 0;
    virtual bool canGoForward() const = 0;
    // The value is that of the last statement, with numbers as doubles. Also answers when the renderer ends first.
    virtual void evaluate(const QString& script, ScriptHandler handler = {}) = 0;
    // The process that renders it; 0 while there is none.
    virtual qint64 rendererProcess() const = 0;

    // Stays the page's own. Give it a parent, with `setParent` or a layout, to show it.
    virtual QWidget* view() = 0;
    // Takes the view out of its window. From then on the page goes on as if it were seen, also in a window that isn't.
    virtual void showOffScreen() = 0;
    // Grows whenever the view has a new picture.
    virtual quint64 pictureNumber() const = 0;
    // Draws the part of the view that begins there over the picture, a point to a pixel.
    virtual void draw(QImage& picture, const QPoint& from) = 0;
    // A single press or release at that place of the view, as if the user had made it.
    virtual void sendMouseButton(bool isDown, const QPointF& place, Qt::MouseButton button,
                                 Qt::KeyboardModifiers modifiers) = 0;

    // The page is about to go to the address, by itself or sent by a server, and may go there. False keeps it from
    // that.
    std::function<bool(const Granted<QUrl>&, bool isRedirect)> onNavigation;
    std::function<void()> onHistoryChange; // `url`, `canGoBack` or `canGoForward`
    std::function<void()> onDocument;      // another has come, perhaps a broken server's, and is not painted yet
    std::function<void()> onFinish;
    // The page could not be loaded, or its renderer ended or hung; `load` begins anew. The reason names no address.
    std::function<void(const QString& reason)> onFailure;
    static inline const QString IsFile = QStringLiteral("That is a file, not a page."); // such a reason
    std::function<void(const QVariant& body)> onMessage;
    // The page asks the user something, and stands still until the answer. Without this handler it is no.
    std::function<bool(const QString& question)> onQuestion;
    // The server of the page, or of something in it, wants to know who asks for that address. Without an answer it will
    // refuse. It asks again for the same address when the last answer was wrong.
    std::function<std::optional<Login>(const QUrl&)> onLogin;
    // The user's mouse in the view. False keeps the event from the page.
    std::function<bool(const QMouseEvent&)> onMouse;
};

} // namespace vela
