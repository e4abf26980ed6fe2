#include "platform/composition/picture/FilterPatch.h"

namespace vela {
namespace {

class QuarterTurns : public FilterPatch {
public:
    Input<int> turns{this, "turns", 1, {.help = "Clockwise", .minimum = 0, .maximum = 3}};

    FilterRef filter() const override { return turns % 4 ? filters::rotate(turns % 4) : nullptr; }
};

const bool registered =
    PatchRegistry::add<QuarterTurns>({"QuarterTurns", "Picture", "Turns a picture by steps of 90 degrees.",
                                      R"("upright": {"class": "QuarterTurns", "image": "=camera", "turns": 1})"});

} // namespace
} // namespace vela
