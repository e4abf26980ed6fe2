#include "platform/composition/Placement.h"

namespace vela {

static const QStringList blendModes{"Over",       "Copy",      "Add",    "Multiply", "Screen",     "Overlay",
                                    "Darken",     "Lighten",   "Dodge",  "Burn",     "Hard light", "Soft light",
                                    "Difference", "Exclusion", "Inside", "Keep",     "Erase"};

Placement::Placement(Patch* patch, double width, double height, const char* sizeHelp)
    : x(patch, "x", 0, {.help = "Place of the anchor, from the middle of the frame"}),
      y(patch, "y", 0, {.help = "Upwards"}),
      width(patch, "width", width, {.help = sizeHelp, .minimum = 0}),
      height(patch, "height", height, {.help = sizeHelp, .minimum = 0}),
      anchorX(patch, "anchorX", 0, {.help = "What lies at x: -1 the left edge, 0 the middle, 1 the right edge"}),
      anchorY(patch, "anchorY", 0, {.help = "What lies at y: -1 the lower edge, 0 the middle, 1 the upper edge"}),
      rotation(patch, "rotation", 0, {.help = "Degrees about the anchor, anticlockwise"}) {}

QTransform Placement::transform(QSizeF box) const {
    return QTransform::fromTranslate(-box.width() * (anchorX + 1) / 2, -box.height() * (1 - anchorY) / 2) *
           QTransform().rotate(-rotation) * QTransform::fromTranslate(x, -y);
}

Look::Look(Patch* patch)
    : opacity(patch, "opacity", 1, {.minimum = 0, .maximum = 1}),
      blend(patch, "blend", 0, {.help = "How it meets what is below", .menuItems = blendModes}) {}

QPainterPath roundedBox(const QRectF& box, double radius) {
    QPainterPath path;
    const double round = std::min(radius, std::min(box.width(), box.height()) / 2);
    if (round > 0)
        path.addRoundedRect(box, round, round);
    else
        path.addRect(box);
    return path;
}

} // namespace vela
