#pragma once

#include "platform/composition/Patch.h"

#include <QBrush>
#include <QPen>

namespace vela {

// The ports that say how a shape is filled and outlined.
struct Paint {
    explicit Paint(Patch* patch);

    Input<QColor> color;
    Input<int> gradient;
    Input<QColor> color2;
    Input<double> gradientAngle;
    Input<double> borderWidth;
    Input<QColor> borderColor;

    // For a shape within that area, y pointing down.
    QBrush brush(const QRectF& area) const;
    QPen pen() const;
};

} // namespace vela
