#pragma once

#include <QColor>
#include <QIcon>
#include <QImage>
#include <QSizeF>
#include <functional>

class QPainter;
class QWidget;

namespace vela {

// Pictures of the user interface. They are QIcons that draw themselves for the size and the resolution of the place
// where they are shown, so they are sharp everywhere; what is drawn is kept until the memory is wanted. An icon whose
// `isMask` is set is a template: a shape that controls fill with the colour of their state.

// Draws in points within `size`, as often as another resolution is asked for.
QIcon highResolutionImage(const QSizeF& size, std::function<void(QPainter&)> draw, bool isTemplate = false);

// The application's image of that name; a null icon without one. An empty size is the image's own, a valid colour
// tints it.
QIcon imageNamed(const QString& name, const QSizeF& size = {}, const QColor& color = {});

// In points.
QSizeF imageSize(const QIcon& image);
// The image's shape in that colour, with its transparency. An invalid colour changes nothing.
QIcon imageTintedWithColor(const QIcon& image, const QColor& color);
// Fills the size, whatever its proportions.
QIcon imageByResizingToSize(const QIcon& image, const QSizeF& size);
// Over the whole rectangle, in the painter's resolution.
void drawImage(QPainter& painter, const QRectF& rect, const QIcon& image, double opacity = 1);
// As pixels, `resolution` of them to a point.
QImage bitmapOf(const QIcon& image, double resolution = 1);

// What the view and all within it show now, in the resolution of its screen; an empty rectangle is all of it.
QIcon contentImageWithBounds(QWidget* view, const QRect& bounds = {}, double alpha = 1); // nobody calls it yet

} // namespace vela
