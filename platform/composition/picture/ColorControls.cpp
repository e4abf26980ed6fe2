#include "platform/composition/picture/FilterPatch.h"

namespace vela {
namespace {

class ColorControls : public FilterPatch {
public:
    Input<double> brightness{this, "brightness", 0, {.minimum = -1, .maximum = 1}};
    Input<double> contrast{this, "contrast", 1, {.minimum = 0, .maximum = 4}};
    Input<double> saturation{this, "saturation", 1, {.minimum = 0, .maximum = 4}};

    FilterRef filter() const override { return filters::colorControls(brightness, contrast, saturation); }
};

const bool registered =
    PatchRegistry::add<ColorControls>({"ColorControls", "Picture", "Changes brightness, contrast and saturation.",
                                       R"("warm": {"class": "ColorControls", "image": "=camera", "saturation": 1.2})"});

} // namespace
} // namespace vela
