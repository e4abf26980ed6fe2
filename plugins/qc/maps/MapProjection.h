#pragma once

#include <QPointF>
#include <QRectF>

namespace vela {

// Places on the earth as points on one flat square map: x from the west, y from the north.
constexpr double mapSide = 268'435'456;

struct Location {
    double latitude = 0, longitude = 0; // degrees
};

QPointF mapPoint(const Location& location);
Location locationOfMapPoint(const QPointF& point);

} // namespace vela
