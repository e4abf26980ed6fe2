#pragma once

#include "platform/capture/x11/X11Connection.h"
#include "platform/threads/HostClock.h"

#include <QRegion>
#include <map>
#include <set>
#include <xcb/render.h>

namespace vela {

// The desktop without this program's windows: those of all others, drawn in their order. What the screen shows is never
// read, so nothing of ours gets into a picture however things move. It must not outlive its connection.
class X11OtherWindows {
public:
    explicit X11OtherWindows(const X11Connection& x);
    // False when the display can't keep windows apart, or doesn't tell whose they are.
    bool isUsable() const { return plain_ && !ownClients().empty(); }

    // A window's first pixels are what lay below it, until its program has drawn. Where that was one of ours, it is
    // left out for so long.
    static constexpr std::chrono::milliseconds SettlingTime{250};

    // Finds out what is seen in that area of the root, and answers those windows. To be called again when something was
    // rearranged there, and whenever it `isOutdated` by itself.
    std::vector<xcb_window_t> look(const QRect& area);
    bool isOutdated(const QRect& area) const { return isSettling_ || area != area_; }
    // A pixmap of the area as it was found, with what the windows show now.
    xcb_drawable_t draw();

private:
    struct Window {
        xcb_window_t id;
        QRect frame; // with its border
        int border;
        xcb_render_pictformat_t format;
        bool isOpaque;
        QRegion visible;
    };
    std::vector<uint32_t> ownClients() const;
    std::set<xcb_window_t> ownAmong(const std::vector<Window>& shown) const;
    std::vector<Window> shownWindows(bool isComposited) const;
    xcb_pixmap_t rootsBackground() const;
    void resize(QSize size);
    void paint(xcb_drawable_t from, const Window& window);

    const X11Connection& x_;
    const xcb_atom_t compositor_, groundName_;
    const xcb_pixmap_t content_; // of one window after the other
    const xcb_render_picture_t source_;
    xcb_render_pictformat_t plain_ = XCB_NONE, withAlpha_ = XCB_NONE;
    std::map<xcb_window_t, Clock::time_point> joins_; // of all others that are shown
    QRegion own_;                                     // where ours lie
    bool isSettling_ = false;

    QRect area_;
    std::vector<Window> windows_; // seen in the area, from front to back
    QRegion bare_;                // where none of them is
    // The picture that its program has left for others to read, else what the root itself has; black under a
    // compositor.
    xcb_pixmap_t ground_ = XCB_NONE, rootsOwn_ = XCB_NONE;
    xcb_pixmap_t pixmap_ = XCB_NONE;
    xcb_render_picture_t picture_ = XCB_NONE;
};

} // namespace vela
