#include "platform/composition/shape/Paint.h"

#include <QLinearGradient>
#include <QRadialGradient>
#include <cmath>

namespace vela {

Paint::Paint(Patch* patch)
    : color(patch, "color", Qt::white),
      gradient(patch, "gradient", 0, {.help = "From color to color2", .menuItems = {"None", "Linear", "Radial"}}),
      color2(patch, "color2", Qt::black),
      gradientAngle(patch, "gradientAngle", 0, {.help = "Degrees, anticlockwise; 0 runs to the right, 90 upwards"}),
      borderWidth(patch, "borderWidth", 0, {.help = "Within the shape", .minimum = 0}),
      borderColor(patch, "borderColor", Qt::black) {}

QBrush Paint::brush(const QRectF& area) const {
    if (!gradient || area.isEmpty()) return color();
    const QPointF middle = area.center();
    if (gradient == 2) {
        QRadialGradient radial(middle, std::max(area.width(), area.height()) / 2);
        radial.setColorAt(0, color);
        radial.setColorAt(1, color2);
        return radial;
    }
    // As long as the area is in that direction, so that the corners get the pure colours.
    const double angle = gradientAngle * M_PI / 180;
    const QPointF direction(std::cos(angle), -std::sin(angle));
    const double reach = (std::abs(direction.x()) * area.width() + std::abs(direction.y()) * area.height()) / 2;
    QLinearGradient linear(middle - direction * reach, middle + direction * reach);
    linear.setColorAt(0, color);
    linear.setColorAt(1, color2);
    return linear;
}

QPen Paint::pen() const {
    return QPen(borderColor(), borderWidth, Qt::SolidLine, Qt::FlatCap, Qt::MiterJoin);
}

} // namespace vela
