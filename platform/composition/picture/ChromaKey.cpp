#include "platform/composition/picture/FilterPatch.h"

namespace vela {
namespace {

class ChromaKey : public FilterPatch {
public:
    Input<QColor> color{this, "color", QColor(0, 177, 64)};
    Input<double> tolerance{this, "tolerance", 0.6, {.help = "How far from the colour", .minimum = 0, .maximum = 1}};
    Input<double> softness{this, "softness", 0.35, {.minimum = 0, .maximum = 1}};
    Input<double> spill{
        this, "spill", 1, {.help = "How much of the colour's glow is taken away", .minimum = 0, .maximum = 1}};

    FilterRef filter() const override { return filters::chromaKey(color, tolerance, softness, spill); }
};

const bool registered = PatchRegistry::add<ChromaKey>(
    {"ChromaKey", "Picture", "Makes one colour transparent: the green or blue behind a presenter.",
     R"("presenter": {"class": "ChromaKey", "image": "=camera", "color": "#00b140"})"});

} // namespace
} // namespace vela
