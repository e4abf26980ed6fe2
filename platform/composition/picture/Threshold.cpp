#include "platform/composition/picture/FilterPatch.h"

namespace vela {
namespace {

class Threshold : public FilterPatch {
public:
    Input<double> level{this, "level", 0.5, {.minimum = 0, .maximum = 1}};

    FilterRef filter() const override { return filters::threshold(level); }
};

const bool registered =
    PatchRegistry::add<Threshold>({"Threshold", "Picture", "White where the picture is bright enough, black elsewhere.",
                                   R"("print": {"class": "Threshold", "image": "=camera", "level": 0.4})"});

} // namespace
} // namespace vela
