#pragma once

#include "platform/graphics/Image.h"
#include "platform/object/Result.h"

#include <functional>

namespace vela {

enum class MapType { Standard, Satellite, Hybrid, MutedStandard };

struct MapRequest {
    QRectF area; // in map points
    QSize size;  // of the picture
    MapType type = MapType::Standard;
    bool isDark = false;
    bool showsPointsOfInterest = false;
};

// Draws a map from the installed coastlines and places, or from the tiles of the address that the setting
// "NMMapTileURL" names, with {z}, {x} and {y} in it. Waits for them, so it runs on a worker; ends early when `isWanted`
// says no. Satellite pictures need tiles.
Result<Image> drawMap(const MapRequest& request, const std::function<bool()>& isWanted);

} // namespace vela
