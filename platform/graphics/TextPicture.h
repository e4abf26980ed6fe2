#pragma once

#include "platform/graphics/Text.h"

#include <vector>

namespace vela {

// The text as a few pictures side by side, `scale` pixels for each unit, of which those are answered that reach into
// the visible part. So a news ticker of any length takes no more memory than the screen. `phase` is what its place lies
// beyond a whole pixel, 0 to 1.
std::vector<Image> textPictures(const Text& text, double scale, const QPointF& phase, const QRectF& visible);

// Whether its letters are at their places already, so that measuring and drawing it load no font. Asking keeps it so.
bool isTextSet(const Text& text);

} // namespace vela
