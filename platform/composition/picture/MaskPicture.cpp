#include "platform/composition/picture/FilterPatch.h"

namespace vela {
namespace {

class MaskPicture : public FilterPatch {
public:
    Input<Image> mask{this, "mask"};
    Input<int> by{this, "by", 0, {.menuItems = {"Alpha", "Luminance"}}};

    FilterRef filter() const override {
        return mask() ? filters::mask(mask, by == 1 ? filters::MaskBy::Luminance : filters::MaskBy::Alpha) : nullptr;
    }
};

const bool registered =
    PatchRegistry::add<MaskPicture>({"MaskPicture", "Picture", "Keeps a picture as far as a second one is there.",
                                     R"("cut": {"class": "MaskPicture", "image": "=camera", "mask": "=other"})"});

} // namespace
} // namespace vela
