#include "platform/ui/windows/Stacking.h"

#include "platform/ui/windows/OperatorsWindow.h"

#include <QApplication>
#include <QDialog>
#include <QEvent>
#include <QWidget>
#include <QWindow>
#include <algorithm>
#include <private/qguiapplication_p.h>
#include <xcb/xcb.h>

namespace vela {

namespace {

// The toolkit tells window managers only when it shows a window, and not of all of them.
void tellWindowManagerOfOwner(const QWidget* window, const QWindow* owner) {
    const auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    if (!x11 || !x11->connection() || !window->internalWinId() || !owner || !owner->handle()) return;
    const auto id = xcb_window_t(owner->winId());
    xcb_change_property(x11->connection(), XCB_PROP_MODE_REPLACE, xcb_window_t(window->internalWinId()),
                        XCB_ATOM_WM_TRANSIENT_FOR, XCB_ATOM_WINDOW, 32, 1, &id);
    xcb_flush(x11->connection());
}

class AboveParent : public QObject {
public:
    using QObject::QObject;

    // The toolkit takes the hint away whenever it shows the window.
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() == QEvent::Show)
            QMetaObject::invokeMethod(
                this,
                [window = static_cast<QWidget*>(parent())] {
                    if (const QWidget* owner = window->parentWidget())
                        tellWindowManagerOfOwner(window, owner->window()->windowHandle());
                },
                Qt::QueuedConnection);
        return false;
    }
};

} // namespace

const QWidget* mainWindowOf(const QWidget* view) {
    while (view->parentWidget()) view = view->parentWidget();
    return view;
}

void keepAboveParent(QWidget* window) {
    window->installEventFilter(new AboveParent(window));
}

void openSheet(QDialog* sheet) {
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

void whenOver(QDialog* dialog, std::function<void(bool)> handler) {
    const auto once = [waiting = std::make_shared<std::function<void(bool)>>(std::move(handler))](bool isFinished) {
        if (auto handler = std::exchange(*waiting, {})) handler(isFinished);
    };
    QObject::connect(dialog, &QDialog::finished, dialog, [once] { once(true); });
    QObject::connect(
        dialog, &QObject::destroyed, qApp, [once] { once(false); }, Qt::QueuedConnection);
}

void keepInFront(QWidget* window, bool leavesKeyboard) {
    window->setWindowFlag(Qt::Dialog); // the toolkit tells window managers only of dialogs where they belong
    // Not another one that is kept in front: two that belong to each other would hang whoever looks for their owner.
    const auto isOther = [window](const QWidget* each) {
        return each != window && each->windowType() == Qt::Window && each->windowHandle();
    };
    if (const QWidget* below = operatorsWindow(isOther)) {
        window->setAttribute(Qt::WA_ShowWithoutActivating, leavesKeyboard);
        window->winId(); // makes its handle, which learns of that
        window->windowHandle()->setTransientParent(below->windowHandle());
    }
    static constexpr char staysInFront[] = "velaStaysInFront";
    if (window->property(staysInFront).toBool()) return; // it is shown anew
    window->setProperty(staysInFront, true);
    // The user may go to another one. What fills a screen is for the audience.
    QObject::connect(
        qApp, &QGuiApplication::focusWindowChanged, window,
        [window](QWindow* focused) {
            if (focused != qApp->focusWindow() || !focused || focused->type() != Qt::Window) return;
            if (focused->windowState() == Qt::WindowFullScreen || !window->isVisible()) return;
            window->windowHandle()->setTransientParent(focused);
            tellWindowManagerOfOwner(window, focused);
            window->raise();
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
