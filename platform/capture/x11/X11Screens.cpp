#include "platform/capture/x11/X11Screens.h"

#include "platform/capture/ScreenCapturing.h"
#include "platform/capture/x11/X11Cursor.h"
#include "platform/capture/x11/X11Grabber.h"
#include "platform/capture/x11/X11Lists.h"
#include "platform/capture/x11/X11OtherWindows.h"

#include <xcb/composite.h>

namespace vela {

namespace {

Error unreadable() {
    return captureError(CaptureFault::Failed, QStringLiteral("The X server gives no pictures."));
}

Error inseparable() {
    return captureError(CaptureFault::Failed,
                        QStringLiteral("velaCast's windows can't be left out here: switch them on in its settings."));
}

// In the coordinates of the root.
Result<QRect> areaOf(const X11Connection& x, const DisplayRequest& request) {
    for (auto& display : readDisplays(x)) {
        if (display.id != request.display) continue;
        const auto area = requestedArea(request.area, display.frame.size());
        return area ? area->translated(display.frame.topLeft()) : area;
    }
    return displayMissing();
}

Result<void> streamDisplay(CaptureRun& run, const DisplayRequest& request) {
    const X11Connection x;
    X11Grabber grabber(x, x.root()); // first, so that no change of the displays is missed
    std::optional<X11OtherWindows> others;
    if (!request.showsOwnWindows) others.emplace(x);
    auto area = areaOf(x, request);
    if (!area) return area.error();
    if (!grabber.isUsable()) return unreadable();
    if (others && !others->isUsable())
        return grabber.grab(x.root(), {area->topLeft(), QSize(1, 1)}) ? inseparable() : unreadable();
    if (others) {
        grabber.watch(others->look(*area, {}));
        if (others->isSettling()) run.alarm().wait(-1, Seconds(0.25)); // programs draw what ours have covered
    }
    X11Cursor cursor(x);
    while (run.waitForTick()) {
        auto news = grabber.news();
        if (news.isRearranged || !x.isOpen()) area = areaOf(x, request);
        if (!area) return area.error();
        if (others && (news.isRearranged || others->isOutdated(*area) || (news.isDamaged && others->isSettling()))) {
            grabber.watch(others->look(*area, news.rearranged));
            news.isDamaged = true;
        }
        if (request.showsCursor) cursor.ask(); // of a picture that is taken anyway the display answers both at once
        if (!news.isDamaged && !cursor.update(*area)) continue;
        const uint64_t time = hostTime();
        const auto picture = others ? grabber.grab(others->draw(), {{}, area->size()}) : grabber.grab(x.root(), *area);
        if (!picture) {
            const auto now = areaOf(x, request); // the displays may have changed this very moment
            if (now && *now == *area) return unreadable();
            area = now;
            continue;
        }
        cursor.update(*area);
        cursor.drawInto(*picture, *area);
        run.deliver(picture, time);
    }
    return {};
}

// A redirected window has a pixmap of its own, whatever covers it. It gets another whenever it is resized or shown
// again, and has none while it is minimised, so it is named for each picture.
Result<void> streamWindow(CaptureRun& run, xcb_window_t window) {
    const X11Connection x;
    if (!x.has(xcb_composite_id)) return unreadable();
    x.ask(xcb_composite_query_version_reply, xcb_composite_query_version, 0, 2);
    xcb_composite_redirect_window(x, window, XCB_COMPOSITE_REDIRECT_AUTOMATIC);
    X11Grabber grabber(x, window);
    if (!grabber.isUsable()) return unreadable();
    const xcb_pixmap_t pixmap = xcb_generate_id(x);
    while (run.waitForTick()) {
        if (!grabber.news().isDamaged && x.isOpen()) continue;
        const auto shape = x.ask(xcb_get_geometry_reply, xcb_get_geometry, window);
        if (!shape) return windowMissing();
        const uint64_t time = hostTime();
        xcb_composite_name_window_pixmap(x, window, pixmap);
        run.deliver(grabber.grab(pixmap, {shape->border_width, shape->border_width, shape->width, shape->height}),
                    time);
        xcb_free_pixmap(x, pixmap);
        xcb_flush(x);
    }
    return {};
}

} // namespace

QList<DisplayInfo> X11Screens::displays() const {
    return readDisplays(X11Connection());
}

QList<WindowInfo> X11Screens::windows() const {
    return readWindows(X11Connection());
}

QImage X11Screens::windowIcon(uint32_t number, int side) const {
    return readWindowIcon(X11Connection(), number, side);
}

Token X11Screens::captureDisplay(DisplayRequest request, CaptureReceiver receiver) {
    return CaptureRun::start(QStringLiteral("Display"), std::move(receiver),
                             [request](CaptureRun& run) { return streamDisplay(run, request); });
}

Token X11Screens::captureWindow(WindowRequest request, CaptureReceiver receiver) {
    return CaptureRun::start(QStringLiteral("Window"), std::move(receiver),
                             [self = shared_from_this(), request](CaptureRun& run) mutable -> Result<void> {
                                 if (!followWindow(*self, request, run)) return windowMissing();
                                 return streamWindow(run, request.window.number);
                             });
}

} // namespace vela
