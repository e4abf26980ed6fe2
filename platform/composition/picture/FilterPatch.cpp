#include "platform/composition/picture/FilterPatch.h"

#include <algorithm>

namespace vela {

// Colours are not multiplied by alpha within the matrix, so what had faded gets its full colour again.
static const FilterRef& opaqueFilter() {
    static const FilterRef filter =
        filters::colorMatrix({{{1, 0, 0, 0, 0}, {0, 1, 0, 0, 0}, {0, 0, 1, 0, 0}, {0, 0, 0, 0, 1}}});
    return filter;
}

double FilterPatch::pixels(double length) const {
    const QSizeF size = image().size();
    return image().isInfinite() ? length : length * std::min(size.width(), size.height()) / 1080;
}

bool FilterPatch::execute(const Execution&) {
    const FilterRef wanted = image() ? filter() : nullptr;
    Image made = wanted ? image().filtered(wanted) : image();
    if (wanted && keepsSize()) {
        made = made.cropped(image().extent());
        // Nothing from beyond the edges shall shine in: what is there counts alone.
        if (image().isOpaque()) made = made.filtered(opaqueFilter());
    }
    result = made;
    return true;
}

} // namespace vela
