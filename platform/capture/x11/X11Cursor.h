#pragma once

#include "capture/x11/X11Connection.h"
#include "frames/PixelBuffer.h"

namespace vela {

// The mouse's cursor, which no picture of the display contains.
class X11Cursor {
public:
    explicit X11Cursor(const X11Connection& x);

    // Asks where it is and what it looks like; true when that changes anything within the area.
    bool update(const QRect& area);
    void drawInto(PixelBuffer& picture, const QRect& area) const;

private:
    const X11Connection& x_;
    const bool isAvailable_;
    QImage image_;
    QRect place_;
    uint32_t serial_ = 0;
};

} // namespace vela
