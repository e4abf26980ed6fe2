#include "platform/composition/picture/FilterPatch.h"

namespace vela {
namespace {

class MotionBlur : public FilterPatch {
public:
    Input<double> length{this, "length", 20, {.minimum = 0, .maximum = 500}};
    Input<double> angle{this, "angle", 0, {.help = "Degrees, anticlockwise"}};
    Input<bool> keepSize{this, "keepSize", true, {.help = "Cuts off what reaches beyond the picture"}};

    FilterRef filter() const override { return length > 0 ? filters::motionBlur(pixels(length), -angle) : nullptr; }
    bool keepsSize() const override { return keepSize; }
};

const bool registered =
    PatchRegistry::add<MotionBlur>({"MotionBlur", "Picture", "Smears a picture along a line.",
                                    R"("fast": {"class": "MotionBlur", "image": "=camera", "length": 60})"});

} // namespace
} // namespace vela
