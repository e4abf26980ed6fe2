#pragma once

#include "platform/capture/x11/X11Connection.h"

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

    // Finds out what is seen in that area of the root, and answers those windows. `rearranged` are those in which
    // something was since. To be called again when something was rearranged, whenever it `isOutdated` by itself, and
    // when a window has drawn while it `isSettling`.
    std::vector<xcb_window_t> look(const QRect& area, const std::set<xcb_window_t>& rearranged);
    bool isOutdated(const QRect& area) const { return hasNewlyDrawn_ || area != area_; }
    bool isSettling() const { return isSettling_; }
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
        xcb_pixmap_t content = XCB_NONE;
        bool isFormer = false; // as it was before it was resized
    };
    // The first pixels of a window, and of one that was resized, are what lay below it on the screen, until its program
    // has drawn. Where that may be one of ours, it stays as it was before, and of a new one only those parts are shown
    // that were drawn since.
    struct Other {
        xcb_pixmap_t content = XCB_NONE; // as it was last seen
        QSize size, former;              // former: that of the content while the program draws
        uint32_t drawing = XCB_NONE;     // none: it has drawn all
        QRegion drawn;
    };
    std::vector<uint32_t> ownClients() const;
    std::set<xcb_window_t> ownAmong(const std::vector<Window>& shown) const;
    std::vector<Window> shownWindows(bool isComposited) const;
    uint32_t haveDrawnAnew(xcb_window_t window) const;
    QRegion takeDrawn(uint32_t drawing) const;
    xcb_pixmap_t rootsBackground() const;
    void resize(QSize size);
    void paint(xcb_drawable_t from, const Window& window);

    const X11Connection& x_;
    const xcb_atom_t compositor_, groundName_;
    const xcb_render_picture_t source_;
    const uint32_t region_;
    xcb_render_pictformat_t plain_ = XCB_NONE, withAlpha_ = XCB_NONE;
    std::map<xcb_window_t, Other> others_; // that are shown
    QRegion own_;                          // where ours lie
    bool isSettling_ = false, hasNewlyDrawn_ = false;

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
