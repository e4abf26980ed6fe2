#pragma once

#include "platform/ui/ViewController.h"

namespace vela {

// Owns one window. Closing hides it; `showWindow` brings it back.
class WindowController : public Object, public Responder {
public:
    WindowController();
    ~WindowController() override;
    static void dispose(Object* object) { ViewController::dispose(object); }

    QWidget* window();
    bool isWindowLoaded() const { return !window_.isNull(); }
    bool isVisible() const { return window_ && window_->isVisible(); }
    // Shows the window and brings it to the front. Without a display nothing appears.
    virtual void showWindow();
    // As the close button does: asks first.
    bool close();

    // Shows the window on another, which waits for it; `endSheet` closes it and calls the handler once. Without a
    // display the sheet ends on a later turn, cancelled.
    void beginSheet(QWidget* parent, std::function<void(int response)> handler = {});
    void endSheet(int response);
    enum SheetResponse { SheetCancelled = 0, SheetAccepted = 1 };

    // Remembers place and size among the user defaults, and restores them now.
    void setFrameAutosaveName(const QString& name);
    // By which others find the window.
    void setIdentifier(const QString& identifier);
    // Shows the controller's view as the window's content.
    void setContentController(const Ref<ViewController>& controller);
    Ref<ViewController> contentController() const { return content_; }

protected:
    virtual QWidget* loadWindow();
    virtual void windowDidLoad() {}
    virtual bool windowShouldClose() { return true; }
    virtual void windowWillClose() {}

private:
    friend class WindowWatcher;
    void saveFrame();
    QPointer<QWidget> window_;
    Ref<ViewController> content_;
    QString autosaveName_;
    std::function<void(int)> sheetHandler_;
};

// Posted for every window that has a controller, which is the sender.
inline const QString WindowWillCloseNotification = QStringLiteral("NSWindowWillCloseNotification");

// The visible and hidden windows of this application that have the identifier.
QList<QWidget*> windowsWithIdentifier(const QString& identifier);

// All windows of this application, also hidden ones; those used last come first.
QList<QWidget*> existingWindowsInCurrentProcess();
// Where the operator works: the window with menus that was used last. Others stand beside it, perhaps on another
// screen, and count only while there is none. Null when no window is open.
QWidget* operatorsWindow();
// The first shown one of that title, or null.
QWidget* existingWindowWithTitle(const QString& title);

// Draws the eye to a window that is open already: it moves by that part of its width to either side, so many times, and
// ends where it was.
void shakeWindow(QWidget* window, double intensity, double seconds, int shakes);

// Windows that open without a place of their own lie over that part of the window, and not over what is left of it.
// Where there is none they open in the middle of the screen.
void setAreaForNewWindows(QWidget* area);
void placeNewWindow(QWidget* window);
// Moves the frame, and makes it smaller where it must be, until all of the window can be seen, with its title bar.
QRect frameWithin(QRect frame, const QRect& screen);

// Place and size under that name: "{{x, y}, {w, h}}" from the top left of the screen. False when none is kept, or when
// it would lie outside of every screen.
bool restoreWindowFrame(QWidget* window, const QString& name);
void saveWindowFrame(const QWidget* window, const QString& name);

} // namespace vela
