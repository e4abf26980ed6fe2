#pragma once

#include "platform/graphics/Image.h"
#include "platform/graphics/Text.h"

#include <QBrush>
#include <QPainterPath>
#include <QPen>
#include <array>
#include <vector>

namespace vela {

// How drawing meets what is below it.
enum class BlendMode {
    Over,
    Copy,
    Add,
    Multiply,
    Screen,
    Overlay,
    Darken,
    Lighten,
    ColorDodge,
    ColorBurn,
    HardLight,
    SoftLight,
    Difference,
    Exclusion,
    Inside, // only where something is below, which stays below
    Keep,   // keeps what is below as far as the drawing is there, and nothing of the drawing: a mask
    Erase,  // takes away what is below
};

// How a picture is read that is not drawn pixel on pixel.
enum class Sampling {
    Nearest, // hard pixels
    Linear,
    Smooth, // linear; averages first when the picture is drawn much smaller
    Quick,  // the same for monitors: much cheaper, and a little softer
};

struct DrawStyle {
    double opacity = 1;
    BlendMode blend = BlendMode::Over;
    Sampling sampling = Sampling::Smooth;
    Image mask = {}; // its alpha weighs a picture; stretched over it
};

struct GroupStyle {
    double opacity = 1;
    BlendMode blend = BlendMode::Over;
    QTransform transform = {};
    std::vector<FilterRef> filters = {}; // see the group as it lies on the canvas, in its pixels
};

// Corners of a picture's place: top left, top right, bottom right, bottom left. Any four: a picture seen at an angle is
// drawn in perspective.
using Quad = std::array<QPointF, 4>;

// Draws a picture. Calls are recorded and carried out by all processors when the picture is asked for, so what ends up
// covered costs nothing. Coordinates are pixels from the top left, y downwards, until transformed. A canvas is used by
// one thread at a time; what it hands out may go anywhere.
class Canvas {
public:
    // Transparent, of that size; the memory comes from a pool.
    explicit Canvas(QSize size);
    // `finish` draws into that buffer (BGRA), whatever it holds now.
    explicit Canvas(std::shared_ptr<PixelBuffer> target);
    // What was not finished is not drawn.
    ~Canvas();
    Canvas(const Canvas&) = delete;
    Canvas& operator=(const Canvas&) = delete;

    QSize size() const;
    // From now on smooth pictures are drawn in the quick way.
    void beQuick();

    // Transform and clip, kept on a stack.
    void save();
    void restore();
    const QTransform& transform() const;
    void setTransform(const QTransform& transform);
    // What is drawn from now on goes through `transform` first, then through the one in force.
    void concat(const QTransform& transform);
    // Narrows the clip.
    void clip(const QPainterPath& path);
    void clip(const QRectF& area);

    // Everything, whatever the clip; inside a group only the group.
    void clear(const QColor& color = Qt::transparent);
    // At its own place and size.
    void drawImage(const Image& image, const DrawStyle& style = {});
    // Stretched over the area. An image without end fills it.
    void drawImage(const Image& image, const QRectF& area, const DrawStyle& style = {});
    void drawImage(const Image& image, const Quad& place, const DrawStyle& style = {});
    // Fill with any brush: colours, gradients.
    void fill(const QPainterPath& path, const QBrush& brush, const DrawStyle& style = {});
    void fill(const QRectF& area, const QBrush& brush, const DrawStyle& style = {});
    void stroke(const QPainterPath& path, const QPen& pen, const DrawStyle& style = {});
    // The lines at `text.alignment` within the box.
    void drawText(const Text& text, const QRectF& box, const DrawStyle& style = {});

    // What is drawn until `endGroup` is put together first, then drawn as one. Groups nest.
    void beginGroup(const GroupStyle& style = {});
    void endGroup();

    // The picture drawn so far, open groups left out. Drawing may go on and does not change it.
    Image picture();
    // Ends the drawing and answers the picture; open groups are ended. Null when there is no memory. The canvas is
    // empty afterwards and, unless it had a target of its own, can be used again.
    PixelBufferRef finish();

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace vela
