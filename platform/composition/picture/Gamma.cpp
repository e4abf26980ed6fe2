#include "platform/composition/picture/FilterPatch.h"

namespace vela {
namespace {

class Gamma : public FilterPatch {
public:
    Input<double> power{this, "power", 1, {.minimum = 0.1, .maximum = 10}};

    FilterRef filter() const override { return filters::gamma(power); }
};

const bool registered =
    PatchRegistry::add<Gamma>({"Gamma", "Picture", "Changes the mid-tones.",
                               R"("lighter": {"class": "Gamma", "image": "=camera", "power": 0.8})"});

} // namespace
} // namespace vela
