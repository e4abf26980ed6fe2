#pragma once

#include "platform/capture/x11/X11Connection.h"
#include "platform/frames/PixelBuffer.h"

#include <optional>
#include <xcb/xfixes.h>

namespace vela {

// The mouse's cursor, which no picture of the display contains.
class X11Cursor {
public:
    explicit X11Cursor(const X11Connection& x);

    // Asks where it is and what it looks like, without waiting.
    void ask();
    // Takes the answer; true when it changes anything within the area, false also when nothing was asked.
    bool update(const QRect& area);
    void drawInto(PixelBuffer& picture, const QRect& area) const;
    const QImage& image() const { return image_; }
    QPoint tip() const { return tip_; } // in the image
    uint32_t serial() const { return serial_; }

private:
    const X11Connection& x_;
    const bool isAvailable_;
    std::optional<xcb_xfixes_get_cursor_image_cookie_t> question_;
    QImage image_;
    QRect place_;
    QPoint tip_;
    uint32_t serial_ = 0;
};

} // namespace vela
