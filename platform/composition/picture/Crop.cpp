#include "platform/composition/PatchRegistry.h"

namespace vela {
namespace {

class Crop : public Patch {
public:
    Input<Image> image{this, "image"};
    Input<double> left{
        this, "left", 0, {.help = "Part of the picture's width that is cut off", .minimum = 0, .maximum = 1}};
    Input<double> right{this, "right", 0, {.minimum = 0, .maximum = 1}};
    Input<double> top{this, "top", 0, {.minimum = 0, .maximum = 1}};
    Input<double> bottom{this, "bottom", 0, {.minimum = 0, .maximum = 1}};
    Output<Image> result{this, "image"};

    bool execute(const Execution&) override {
        QRectF area = image().extent();
        if (!image() || image().isInfinite()) {
            result = image();
            return true;
        }
        area.adjust(left * area.width(), top * area.height(), -right * area.width(), -bottom * area.height());
        result = area.isEmpty() ? Image() : image().cropped(area);
        return true;
    }
};

const bool registered =
    PatchRegistry::add<Crop>({"Crop", "Picture", "Cuts off the edges of a picture.",
                              R"("square": {"class": "Crop", "image": "=camera", "left": 0.2, "right": 0.2})"});

} // namespace
} // namespace vela
