#include "platform/graphics/Filter.h"

#include "platform/graphics/PixelRows.h"

#include <algorithm>

namespace vela {

Raster runPixelFilters(const std::vector<FilterRef>& filters, const Raster& input) {
    auto result = PixelBuffer::create(input.buffer->size());
    if (!result) return {};
    bool isOpaque = input.buffer->attachments.opaque;
    result->attachments.opaque = isOpaque && std::ranges::all_of(filters, [](auto& f) { return f->keepsOpaque(); });
    forRows(*result, [&](int y, uint32_t* row) {
        copyRow(row, pixelRow(*input.buffer, y), result->width());
        for (auto& filter : filters) {
            static_cast<const PixelFilter&>(*filter).run(row, result->width(), input.origin.x(), input.origin.y() + y);
        }
    });
    return {result, input.origin};
}

Raster PixelFilter::apply(const Raster& input) const {
    // Borrowed for the call.
    return runPixelFilters({FilterRef(FilterRef(), this)}, input);
}

} // namespace vela
