#pragma once

#include "graphics/Text.h"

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

} // namespace vela
