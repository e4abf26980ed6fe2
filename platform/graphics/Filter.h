#pragma once

#include "platform/frames/PixelBuffer.h"

#include <QRect>
#include <memory>
#include <vector>

namespace vela {

// A piece of a picture in memory: premultiplied BGRA pixels, and where they lie in the picture's coordinates.
struct Raster {
    PixelBufferRef buffer;
    QPoint origin;
    QRect area() const { return buffer ? QRect(origin, buffer->size()) : QRect(); }
};

// Makes one picture out of another. Immutable, so one filter may serve many threads. The ready ones are in Filters.h.
class Filter {
public:
    virtual ~Filter() = default;

    // Where the result lies for an input that lies there.
    virtual QRect extent(const QRect& input) const { return input; }
    // Whether opaque pixels stay opaque, over the whole extent.
    virtual bool keepsOpaque() const { return false; }
    // The result over its extent, in a buffer of its own. Null when there is no memory.
    virtual Raster apply(const Raster& input) const = 0;
};
using FilterRef = std::shared_ptr<const Filter>;

// A filter that looks at one pixel at a time. Several in a row are run in one pass.
class PixelFilter : public Filter {
public:
    // Changes a run of pixels in place; `x` and `y` say where it begins in the picture.
    virtual void run(uint32_t* pixels, int count, int x, int y) const = 0;
    Raster apply(const Raster& input) const final;
};

// Runs filters that all are PixelFilters, one after the other while a row is at hand.
Raster runPixelFilters(const std::vector<FilterRef>& filters, const Raster& input);

} // namespace vela
