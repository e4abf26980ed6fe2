#include "platform/ui/windows/Stacking.h"

#include "platform/ui/WindowController.h"

#include <QApplication>
#include <QDialog>
#include <QEvent>
#include <QWidget>
#include <QWindow>
#include <private/qguiapplication_p.h>
#include <xcb/xcb.h>

namespace vela {

namespace {

class AboveParent : public QObject {
public:
    using QObject::QObject;

    // The toolkit takes the hint away whenever it shows the window.
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() == QEvent::Show)
            QMetaObject::invokeMethod(
                this, [this] { tellWindowManager(); }, Qt::QueuedConnection);
        return false;
    }

private:
    void tellWindowManager() const {
        const auto* window = static_cast<QWidget*>(parent());
        const auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
        if (!x11 || !x11->connection() || !window->internalWinId() || !window->parentWidget()) return;
        const auto owner = xcb_window_t(window->parentWidget()->window()->internalWinId());
        xcb_change_property(x11->connection(), XCB_PROP_MODE_REPLACE, xcb_window_t(window->internalWinId()),
                            XCB_ATOM_WM_TRANSIENT_FOR, XCB_ATOM_WINDOW, 32, 1, &owner);
        xcb_flush(x11->connection());
    }
};

} // namespace

void keepAboveParent(QWidget* window) {
    window->installEventFilter(new AboveParent(window));
}

void openSheet(QDialog* sheet) {
    const auto mainWindowOf = [](const QWidget* view) {
        while (view->parentWidget()) view = view->parentWidget();
        return view;
    };
    const QWidget* active = QApplication::activeWindow();
    const bool isElsewhere = active && active->isVisible() && mainWindowOf(active) != mainWindowOf(sheet);
    if (!isElsewhere) return sheet->open();
    // The toolkit gives the keyboard to each modal window that it shows, so this one becomes modal afterwards.
    sheet->setAttribute(Qt::WA_ShowWithoutActivating);
    sheet->setWindowModality(Qt::NonModal);
    sheet->show();
    sheet->setWindowModality(Qt::WindowModal);
    QGuiApplicationPrivate::showModalWindow(sheet->windowHandle());
    if (sheet->parentWidget()) QApplication::alert(sheet->parentWidget()->window());
}

void keepInFront(QWidget* window, bool leavesKeyboard) {
    window->setWindowFlag(Qt::Dialog); // the toolkit tells window managers only of dialogs where they belong
    const auto isOrdinary = [](const QWidget* each) {
        return each->isVisible() && !each->parentWidget() && each->windowType() == Qt::Window;
    };
    const auto windows = existingWindowsInCurrentProcess();
    const auto below = std::ranges::find_if(
        windows, [&](QWidget* each) { return each != window && isOrdinary(each) && each->windowHandle(); });
    if (below != windows.end()) {
        window->setAttribute(Qt::WA_ShowWithoutActivating, leavesKeyboard);
        window->winId(); // makes its handle, which learns of that
        window->windowHandle()->setTransientParent((*below)->windowHandle());
    }
    static constexpr char staysInFront[] = "velaStaysInFront";
    if (window->property(staysInFront).toBool()) return; // it is shown anew
    window->setProperty(staysInFront, true);
    // The user may go to another one. What fills a screen is for the audience.
    QObject::connect(
        qApp, &QGuiApplication::focusWindowChanged, window,
        [window](const QWindow* focused) {
            const bool isBehind = focused == qApp->focusWindow() && focused && focused->type() == Qt::Window;
            if (isBehind && focused->windowState() != Qt::WindowFullScreen && window->isVisible()) window->raise();
        },
        Qt::QueuedConnection);
}

static bool opensQuietly = false;

QuietOpening::QuietOpening(bool isWanted) : before_(std::exchange(opensQuietly, opensQuietly || isWanted)) {}

QuietOpening::~QuietOpening() {
    opensQuietly = before_;
}

bool QuietOpening::isWanted() {
    return opensQuietly;
}

} // namespace vela
