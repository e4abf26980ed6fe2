#include "platform/composition/picture/FilterPatch.h"

namespace vela {
namespace {

class Tint : public FilterPatch {
public:
    Input<QColor> color{this, "color", Qt::white};

    FilterRef filter() const override { return filters::multiply(color); }
};

const bool registered = PatchRegistry::add<Tint>(
    {"Tint", "Picture", "Multiplies every pixel with a colour: colours a white picture, fades with the colour's alpha.",
     R"("red": {"class": "Tint", "image": "=camera", "color": "#ff0000"})"});

} // namespace
} // namespace vela
