#include "plugins/qc/maps/MapProjection.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace vela {

namespace {
constexpr double pi = std::numbers::pi, radians = pi / 180;
// Beyond, the map would not end: it is a square.
constexpr double furthestLatitude = 85.05112877980659;
} // namespace

QPointF mapPoint(const Location& location) {
    const double latitude = std::clamp(location.latitude, -furthestLatitude, furthestLatitude) * radians;
    return {(location.longitude + 180) / 360 * mapSide, (1 - std::asinh(std::tan(latitude)) / pi) / 2 * mapSide};
}

Location locationOfMapPoint(const QPointF& point) {
    return {std::atan(std::sinh(pi * (1 - 2 * point.y() / mapSide))) / radians, point.x() / mapSide * 360 - 180};
}

} // namespace vela
