#pragma once

#include "platform/graphics/Filter.h"
#include "platform/graphics/Image.h"

#include <QColor>
#include <array>

// The filters of the house. Lengths are pixels, angles degrees counted clockwise, and amounts 0 to 1 unless said
// otherwise. Positions are in the coordinates of the picture that is filtered.
namespace vela::filters {

// Colour. `brightness` is added (-1 to 1); `contrast` and `saturation` are factors, 1 leaves as it is.
FilterRef colorControls(double brightness, double contrast, double saturation);
// Rows make red, green, blue and alpha out of (red, green, blue, alpha, 1); colours are not multiplied by alpha here.
FilterRef colorMatrix(const std::array<std::array<float, 5>, 4>& rows);
// Every channel times the colour's: tints a white picture, and fades with the colour's alpha.
FilterRef multiply(const QColor& color);
FilterRef gamma(double power);
FilterRef exposure(double stops);
FilterRef hue(double angle);
// Grey, towards the colour by `amount`.
FilterRef mono(const QColor& color = Qt::white, double amount = 1);
FilterRef invert();
// White where the brightness is at least `level`, black elsewhere.
FilterRef threshold(double level);
FilterRef posterize(int levels);
// Alpha becomes the brightness, colours white.
FilterRef luminanceToAlpha();

// Blur and sharpness. A blurred picture is wider than before by three times the radius and soft at its border, unless
// its edges are kept: then it is as large as before, and what lies outside counts as more of the same.
FilterRef gaussianBlur(double radius, bool keepsEdges = false);
FilterRef motionBlur(double length, double angle);
FilterRef zoomBlur(const QPointF& center, double amount);
// `amount` 0 leaves as it is, 1 is strong.
FilterRef sharpen(double amount, double radius = 1.5);

// Transparency. Clears what is within `tolerance` of the colour's hue, soft over `softness`, and takes its glow from
// the rest by `spill`.
FilterRef chromaKey(const QColor& color, double tolerance, double softness, double spill = 1);
// Clears what is darker than `low`, keeps what is lighter than `high`, soft in between; the other way round `inverted`.
FilterRef lumaKey(double low, double high, bool inverted = false);
enum class MaskBy { Alpha, Luminance };
// Keeps the picture as far as the mask is there. The mask is stretched over the picture.
FilterRef mask(const Image& mask, MaskBy by = MaskBy::Alpha);

// Shape.
FilterRef crop(const QRect& area);
enum class Mirror { Horizontal, Vertical, Both };
FilterRef mirror(Mirror direction);
// By quarter turns, clockwise.
FilterRef rotate(int quarterTurns);
FilterRef pixelate(int side);

// Light.
// Darkens by `amount` towards the corners, from `radius` on (1 reaches the corners).
FilterRef vignette(double amount, double radius);
FilterRef dropShadow(const QColor& color, const QPointF& offset, double radius);

} // namespace vela::filters
