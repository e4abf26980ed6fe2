#include "composition/picture/FilterPatch.h"

#include <algorithm>

namespace vela {

double FilterPatch::pixels(double length) const {
    const QSizeF size = image().size();
    return image().isInfinite() ? length : length * std::min(size.width(), size.height()) / 1080;
}

bool FilterPatch::execute(const Execution&) {
    const FilterRef wanted = image() ? filter() : nullptr;
    Image made = wanted ? image().filtered(wanted) : image();
    if (wanted && keepsSize()) made = made.cropped(image().extent());
    result = made;
    return true;
}

} // namespace vela
