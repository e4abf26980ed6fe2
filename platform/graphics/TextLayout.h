#pragma once

#include "platform/graphics/Text.h"

#include <QPainterPath>
#include <vector>

namespace vela {

// The letters of a text at their places, in the text's own units. The layout box begins at (0, 0).
struct TextLayout {
    // Letters that are coloured pictures, such as emoji.
    struct Picture {
        Image image;
        QRectF place;
    };

    explicit TextLayout(const Text& text);

    QSizeF size;
    std::vector<QPainterPath> letters;
    std::vector<Picture> pictures;
};

// Loads for the calling thread what would make its first text, emoji, Japanese or Thai take longer than a frame. That
// takes some hundredths of a second, once.
void prepareThreadForText();

} // namespace vela
