#include "platform/composition/picture/FilterPatch.h"

namespace vela {
namespace {

class LumaKey : public FilterPatch {
public:
    Input<double> low{this, "low", 0.1, {.help = "What is darker is clear", .minimum = 0, .maximum = 1}};
    Input<double> high{this, "high", 0.2, {.help = "What is lighter stays", .minimum = 0, .maximum = 1}};
    Input<bool> inverted{this, "inverted", false, {.help = "Clears the light parts"}};

    FilterRef filter() const override { return filters::lumaKey(low, high, inverted); }
};

const bool registered =
    PatchRegistry::add<LumaKey>({"LumaKey", "Picture", "Makes dark parts transparent, or light ones.",
                                 R"("flames": {"class": "LumaKey", "image": "=camera", "low": 0.1, "high": 0.3})"});

} // namespace
} // namespace vela
