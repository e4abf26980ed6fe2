#include "platform/composition/picture/FilterPatch.h"

namespace vela {
namespace {

class LuminanceToAlpha : public FilterPatch {
public:
    FilterRef filter() const override { return filters::luminanceToAlpha(); }
};

const bool registered = PatchRegistry::add<LuminanceToAlpha>(
    {"LuminanceToAlpha", "Picture", "Makes dark parts transparent: turns a black and white picture into a mask.",
     R"("shape": {"class": "LuminanceToAlpha", "image": "=camera"})"});

} // namespace
} // namespace vela
