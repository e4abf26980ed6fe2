#include "platform/composition/PlugIn.h"
#include "plugins/qc/maps/MapProjection.h"

namespace vela {

class QCNMMapToLocationPlugIn : public Patch {
    Input<double> inputMapX{this, "inputMapX", 142'700'000, {.name = "Map X"}},
        inputMapY{this, "inputMapY", 94'370'000, {.name = "Map Y"}};
    Output<double> outputLatitude{this, "outputLatitude", {.name = "Latitude"}},
        outputLongitude{this, "outputLongitude", {.name = "Longitude"}};

    bool execute(const Execution&) override {
        const Location location = locationOfMapPoint({inputMapX, inputMapY});
        outputLatitude = location.latitude;
        outputLongitude = location.longitude;
        return true;
    }
};

VELA_PLUGIN(QCNMMapToLocationPlugIn, {"NM Map To Location", "Converts Map Coordinates to Polar Coordinates."})

} // namespace vela
