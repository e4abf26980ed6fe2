#include "platform/composition/picture/FilterPatch.h"

namespace vela {
namespace {

class Mirror : public FilterPatch {
public:
    Input<int> direction{this, "direction", 0, {.menuItems = {"Horizontal", "Vertical", "Both"}}};

    FilterRef filter() const override { return filters::mirror(filters::Mirror(std::min(direction(), 2))); }
};

const bool registered = PatchRegistry::add<Mirror>(
    {"Mirror", "Picture", "Mirrors a picture.", R"("mirrored": {"class": "Mirror", "image": "=camera"})"});

} // namespace
} // namespace vela
