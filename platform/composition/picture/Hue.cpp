#include "platform/composition/picture/FilterPatch.h"

namespace vela {
namespace {

class Hue : public FilterPatch {
public:
    Input<double> angle{this, "angle", 0, {.help = "Degrees"}};

    FilterRef filter() const override { return filters::hue(angle); }
};

const bool registered = PatchRegistry::add<Hue>({"Hue", "Picture", "Turns all colours around the colour circle.",
                                                 R"("other": {"class": "Hue", "image": "=camera", "angle": 120})"});

} // namespace
} // namespace vela
