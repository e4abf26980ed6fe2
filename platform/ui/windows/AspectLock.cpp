#include "platform/ui/windows/AspectLock.h"

#include <QEvent>
#include <QGuiApplication>
#include <QWidget>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <xcb/xcb.h>

namespace vela {

namespace {

// The property WM_NORMAL_HINTS.
struct SizeHints {
    enum Flag { HasAspect = 1 << 7, HasBaseSize = 1 << 8 };
    struct Pair {
        int32_t x, y;
        bool operator==(const Pair&) const = default;
    };
    uint32_t flags;
    Pair position, size, minimum, maximum, increment, leastAspect, mostAspect, base;
    uint32_t gravity;
    bool operator==(const SizeHints&) const = default;
};
constexpr uint32_t hintsLength = sizeof(SizeHints) / 4;

SizeHints hintsOf(xcb_connection_t* display, xcb_window_t window) {
    const auto request =
        xcb_get_property(display, false, window, XCB_ATOM_WM_NORMAL_HINTS, XCB_ATOM_WM_SIZE_HINTS, 0, hintsLength);
    const std::unique_ptr<xcb_get_property_reply_t, void (*)(void*)> reply(
        xcb_get_property_reply(display, request, nullptr), std::free);
    SizeHints hints{};
    if (reply && xcb_get_property_value_length(reply.get()) == sizeof hints)
        std::memcpy(&hints, xcb_get_property_value(reply.get()), sizeof hints);
    return hints;
}

} // namespace

AspectLock::AspectLock(QWidget* window) : QObject(window), window_(window) {
    window->installEventFilter(this);
}

void AspectLock::setAspect(QSize aspect, QSize extra) {
    aspect_ = aspect;
    extra_ = extra;
    tellWindowManager();
}

// The toolkit knows no proportions, and writes its hints over ours whenever it shows, places or lays out the window.
bool AspectLock::eventFilter(QObject*, QEvent* event) {
    const QEvent::Type type = event->type();
    if (type == QEvent::Show || type == QEvent::Resize || type == QEvent::Move || type == QEvent::LayoutRequest)
        QMetaObject::invokeMethod(
            this, [this] { tellWindowManager(); }, Qt::QueuedConnection);
    return false;
}

void AspectLock::tellWindowManager() const {
    const auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    const auto window = xcb_window_t(window_->internalWinId());
    if (!x11 || !x11->connection() || !window || aspect_.isEmpty()) return; // off screen there is no connection
    const SizeHints before = hintsOf(x11->connection(), window);
    const QSize extra = extra_ * window_->devicePixelRatioF();
    SizeHints hints = before;
    hints.flags |= SizeHints::HasAspect | SizeHints::HasBaseSize;
    hints.leastAspect = hints.mostAspect = {aspect_.width(), aspect_.height()};
    hints.base = {extra.width(), extra.height()};
    if (hints == before) return;
    xcb_change_property(x11->connection(), XCB_PROP_MODE_REPLACE, window, XCB_ATOM_WM_NORMAL_HINTS,
                        XCB_ATOM_WM_SIZE_HINTS, 32, hintsLength, &hints);
    xcb_flush(x11->connection());
}

} // namespace vela
