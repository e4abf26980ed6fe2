#pragma once

#include "platform/graphics/Filter.h"
#include "platform/graphics/PixelRows.h"
#include "platform/graphics/Reducer.h"

#include <QPolygonF>
#include <QTransform>
#include <optional>

namespace vela {

// Reads a picture (BGRA or BGRX) through any transform, perspective included, and puts it over rows of pixels. Edges
// are soft by the share of each pixel that they cover. What it draws does not depend on how the rows are cut into
// bands.
class Sampler {
public:
    // `source` is the part of the picture that is drawn, in the picture's coordinates, from which `transform` leads to
    // the target. Smooth reads between pixels.
    Sampler(const Raster& picture, const QRectF& source, const QTransform& transform, bool smooth);
    // For an upright picture that is made smaller: all of its pixels count, not only the nearest. Nothing outside of
    // `area` is drawn then.
    void reduceWithin(const QRect& area);

    // `weight` is the opacity, 0 to 256. A place without area, or one that reaches behind the eye, draws nothing.
    void drawOver(const PixelRows& rows, int weight) const { draw(rows, weight, false); }
    // Draws the picture's shape in opaque white.
    void drawWhite(const PixelRows& rows, int weight) const { draw(rows, weight, true); }

private:
    struct Line {
        double a, b, c; // share of a pixel at x, y that lies inside, with 0.5 on the line
    };
    struct Span {
        int first, last;           // pixels that are touched
        int firstInner, lastInner; // pixels that are wholly inside
    };
    struct Scratch;

    void draw(const PixelRows& rows, int weight, bool white) const;
    Span span(int y, const QRect& area) const;
    float coverage(int x, int y) const;
    void drawUpright(const PixelRows& rows, int weight) const;
    void softenEdges(int x, int y, int count, const Span& span, Scratch& scratch) const;
    void findPlaces(int x, int y, int count, int stride, Scratch& scratch) const;
    void fetch(int x, int y, int count, Scratch& scratch) const;

    Raster picture_;
    double toSource_[9]; // from the target to the picture's memory: rows for x, y and w
    bool isAffine_, smooth_, isEmpty_ = true;
    float smallestX_, smallestY_, largestX_, largestY_;
    Line lines_[4]; // left, bottom, right, top
    std::optional<Reducer> reducer_;
};

// The picture (BGRA or BGRX; video where both are halved) with its width and height halved that often, details
// averaged. Kept with the buffer.
PixelBufferRef reduced(const PixelBufferRef& picture, int horizontally, int vertically);

} // namespace vela
