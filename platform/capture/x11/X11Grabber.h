#pragma once

#include "platform/capture/x11/X11Connection.h"
#include "platform/frames/PixelBuffer.h"

#include <map>
#include <set>

namespace vela {

// Takes pictures of windows, of which one may be the root, and knows when there is something new in them. The display
// writes straight into the memory of the pixel buffers. It must not outlive its connection; its pictures may.
class X11Grabber {
public:
    X11Grabber(const X11Connection& x, xcb_window_t window);
    // False when the display lacks shared memory or reports of damage.
    bool isUsable() const { return damageEvent_ != 0; }
    // From now on it looks at these for something new, and at no others.
    void watch(const std::vector<xcb_window_t>& windows);

    struct News {
        bool isDamaged = false;            // drawn into since the last grab
        bool isRearranged = false;         // the window's size, or the displays, may be others
        std::set<xcb_window_t> rearranged; // where
    };
    // Reads the connection's events.
    News news();
    // Of a window or a pixmap. BGRX; null when that area can't be read now.
    std::shared_ptr<PixelBuffer> grab(xcb_drawable_t drawable, const QRect& area);

private:
    struct Memory;
    struct Segment {
        uint32_t id;
        std::shared_ptr<Memory> memory;
    };
    const Segment* freeSegment(size_t bytes);

    const X11Connection& x_;
    std::map<xcb_window_t, uint32_t> damages_;
    uint8_t damageEvent_ = 0;
    bool isDamaged_ = true;
    std::vector<Segment> segments_;
};

} // namespace vela
