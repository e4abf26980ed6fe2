#include "platform/composition/picture/FilterPatch.h"

namespace vela {
namespace {

class Exposure : public FilterPatch {
public:
    Input<double> stops{this, "stops", 0, {.minimum = -10, .maximum = 10}};

    FilterRef filter() const override { return filters::exposure(stops); }
};

const bool registered =
    PatchRegistry::add<Exposure>({"Exposure", "Picture", "Changes the light, in stops.",
                                  R"("bright": {"class": "Exposure", "image": "=camera", "stops": 0.5})"});

} // namespace
} // namespace vela
