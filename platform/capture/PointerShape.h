#pragma once

#include <QImage>
#include <memory>

namespace vela {

// What the mouse's pointer looks like on the display, for pictures that have to draw it themselves. For one thread.
class PointerShape {
public:
    PointerShape();
    ~PointerShape();

    // Takes what the display has answered to the last call, and asks again.
    void update();
    QImage image() const;    // null while unknown, as under Wayland
    QPoint tip() const;      // in the image
    uint32_t serial() const; // each shape has its own

private:
    struct Display;
    std::unique_ptr<Display> display_;
};

} // namespace vela
