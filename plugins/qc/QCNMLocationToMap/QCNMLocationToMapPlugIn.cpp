#include "platform/composition/PlugIn.h"
#include "plugins/qc/maps/MapProjection.h"

namespace vela {

class QCNMLocationToMapPlugIn : public Patch {
    Input<double> inputLatitude{this, "inputLatitude", 47.0, {.name = "Latitude"}},
        inputLongitude{this, "inputLongitude", 11.5, {.name = "Longitude"}};
    Output<double> outputMapX{this, "outputMapX", {.name = "Map X"}}, outputMapY{this, "outputMapY", {.name = "Map Y"}};

    bool execute(const Execution&) override {
        const QPointF point = mapPoint({inputLatitude, inputLongitude});
        outputMapX = point.x();
        outputMapY = point.y();
        return true;
    }
};

VELA_PLUGIN(QCNMLocationToMapPlugIn, {"NM Location to Map", "Converts Polar Coordinates to Map Coordinates."})

} // namespace vela
