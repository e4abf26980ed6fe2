#pragma once

#include "platform/frames/PixelBuffer.h"
#include "platform/graphics/Filter.h"

#include <QColor>
#include <QMetaType>
#include <QTransform>

namespace vela {

class Drawing;
struct Clip;
struct DrawStyle;

// A picture as a description: pixels, a colour or a drawing, then crops, transforms and filters. A value that is cheap
// to copy and safe from any thread. Drawings and filters are carried out at the first use, once, and kept as long as
// the image or a copy of it lives.
//
// Coordinates are pixels with the origin at the top left. The extent says where the picture lies; outside of it
// everything is transparent.
class Image {
public:
    // No picture.
    Image() = default;
    // Takes a buffer of any pixel format; the extent begins at (0, 0).
    Image(PixelBufferRef buffer);
    explicit Image(const QImage& image);
    explicit Image(const Raster& raster);
    // A colour without end: crop it before asking for pixels.
    static Image color(const QColor& color);

    explicit operator bool() const { return bool(node_); }
    QRectF extent() const;
    QSizeF size() const { return extent().size(); }
    bool isInfinite() const;
    // Whether every pixel of the extent is known to be opaque.
    bool isOpaque() const;

    Image cropped(const QRectF& area) const;
    Image transformed(const QTransform& transform) const;
    // So that its extent covers the area exactly.
    Image fitted(const QRectF& area) const;
    Image filtered(const FilterRef& filter) const;

    // The extent, widened to whole pixels, as premultiplied BGRA. Null for no picture, an empty and an infinite one. A
    // plain image answers its own buffer, without a copy.
    PixelBufferRef pixels() const;
    // The pixels with their place, and perhaps as a view into a larger picture.
    Raster raster() const;
    // As above in another size, with all detail averaged.
    PixelBufferRef pixels(QSize size) const;
    QImage toImage() const { return PixelBuffer::image(pixels()); }

    // Whether both are the same description of the same picture; says nothing about equal pixels of two buffers.
    bool operator==(const Image& other) const;

    class Node;

private:
    friend class Canvas;
    explicit Image(std::shared_ptr<const Node> node);
    // Draws the image through `transform`; null when that shows nothing.
    std::unique_ptr<Drawing> drawing(const QTransform& transform, const DrawStyle& style, Clip clip) const;
    // The same picture, drawn so that its pixels lie on the grid.
    Image flattened() const;
    bool isOnGrid() const;

    std::shared_ptr<const Node> node_;
    QRectF crop_;          // in the node's coordinates
    QTransform transform_; // from the node's coordinates to the image's
};

} // namespace vela

Q_DECLARE_METATYPE(vela::Image)
