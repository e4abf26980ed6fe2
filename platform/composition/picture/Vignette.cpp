#include "platform/composition/picture/FilterPatch.h"

namespace vela {
namespace {

class Vignette : public FilterPatch {
public:
    Input<double> amount{this, "amount", 0.5, {.minimum = 0, .maximum = 1}};
    Input<double> radius{this, "radius", 0.5, {.help = "Where it begins; 1 is the corner", .minimum = 0, .maximum = 1}};

    FilterRef filter() const override { return filters::vignette(amount, radius); }
};

const bool registered = PatchRegistry::add<Vignette>({"Vignette", "Picture", "Darkens a picture towards its corners.",
                                                      R"("dark": {"class": "Vignette", "image": "=camera"})"});

} // namespace
} // namespace vela
