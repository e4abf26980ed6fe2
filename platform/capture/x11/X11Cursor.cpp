#include "platform/capture/x11/X11Cursor.h"

#include <QPainter>

namespace vela {

X11Cursor::X11Cursor(const X11Connection& x)
    : x_(x),
      isAvailable_(x.has(xcb_xfixes_id) && x.ask(xcb_xfixes_query_version_reply, xcb_xfixes_query_version, 4, 0)) {}

void X11Cursor::ask() {
    if (isAvailable_ && !question_) question_ = xcb_xfixes_get_cursor_image(x_);
}

bool X11Cursor::update(const QRect& area) {
    if (!question_) return false;
    const X11Reply<xcb_xfixes_get_cursor_image_reply_t> cursor(
        xcb_xfixes_get_cursor_image_reply(x_, *std::exchange(question_, std::nullopt), nullptr));
    if (!cursor) return false;
    const QRect place(cursor->x - cursor->xhot, cursor->y - cursor->yhot, cursor->width, cursor->height);
    if (place == place_ && cursor->cursor_serial == serial_) return false;
    const auto* pixels = reinterpret_cast<const uchar*>(xcb_xfixes_get_cursor_image_cursor_image(cursor.get()));
    image_ = QImage(pixels, place.width(), place.height(), QImage::Format_ARGB32_Premultiplied).copy();
    tip_ = {cursor->xhot, cursor->yhot};
    serial_ = cursor->cursor_serial;
    return std::exchange(place_, place).intersects(area) || place.intersects(area);
}

void X11Cursor::drawInto(PixelBuffer& picture, const QRect& area) const {
    if (!place_.intersects(area)) return;
    QImage target(picture.bytes(), picture.width(), picture.height(), picture.bytesPerRow(), QImage::Format_RGB32);
    QPainter(&target).drawImage(place_.topLeft() - area.topLeft(), image_);
}

} // namespace vela
