#include "platform/capture/PointerShape.h"

#include "platform/capture/x11/X11Cursor.h"

namespace vela {

struct PointerShape::Display {
    const X11Connection x;
    X11Cursor cursor{x};
};

PointerShape::PointerShape() = default;

PointerShape::~PointerShape() = default;

void PointerShape::update() {
    if (qgetenv("XDG_SESSION_TYPE") == "wayland") return;
    if (!display_) display_ = std::make_unique<Display>();
    display_->cursor.update({});
    display_->cursor.ask();
    xcb_flush(display_->x);
}

QImage PointerShape::image() const {
    return display_ ? display_->cursor.image() : QImage();
}

QPoint PointerShape::tip() const {
    return display_ ? display_->cursor.tip() : QPoint();
}

uint32_t PointerShape::serial() const {
    return display_ ? display_->cursor.serial() : 0;
}

} // namespace vela
