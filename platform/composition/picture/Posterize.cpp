#include "platform/composition/picture/FilterPatch.h"

namespace vela {
namespace {

class Posterize : public FilterPatch {
public:
    Input<int> levels{this, "levels", 6, {.minimum = 2, .maximum = 256}};

    FilterRef filter() const override { return filters::posterize(levels); }
};

const bool registered =
    PatchRegistry::add<Posterize>({"Posterize", "Picture", "Leaves a few steps of each colour.",
                                   R"("poster": {"class": "Posterize", "image": "=camera", "levels": 4})"});

} // namespace
} // namespace vela
