#include "platform/ui/windows/Stacking.h"

#include <QEvent>
#include <QGuiApplication>
#include <QWidget>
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

} // namespace vela
