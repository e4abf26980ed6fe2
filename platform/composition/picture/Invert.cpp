#include "platform/composition/picture/FilterPatch.h"

namespace vela {
namespace {

class Invert : public FilterPatch {
public:
    FilterRef filter() const override { return filters::invert(); }
};

const bool registered =
    PatchRegistry::add<Invert>({"Invert", "Picture", "Turns light into dark and every colour into its opposite.",
                                R"("negative": {"class": "Invert", "image": "=camera"})"});

} // namespace
} // namespace vela
