#pragma once

#include "platform/graphics/Image.h"

#include <QFont>
#include <QString>

namespace vela {

// A text with all that decides how it looks. Lengths are in the coordinates in which it is drawn. Its picture is made
// once and kept until the text changes or has not been drawn for a while.
struct Text {
    QString string; // lines end with "\n"
    QString family = QStringLiteral("Inter");
    double size = 48; // of the em square
    int weight = QFont::Normal;
    bool italic = false;
    QColor color = Qt::white;
    double outlineWidth = 0; // around the letters, outwards
    QColor outlineColor = Qt::black;
    QColor shadowColor = Qt::transparent;
    QPointF shadowOffset{0, 2};
    double shadowRadius = 4;
    Qt::Alignment alignment = Qt::AlignLeft | Qt::AlignTop; // within the box that it is drawn into
    double wrapWidth = 0;                                   // where lines break; 0: only at "\n"
    double lineSpacing = 1;                                 // times the font's own
    double letterSpacing = 0;
    int maximumLines = 0;    // what is beyond ends in "…"; 0: all
    bool keepsWords = false; // one that is wider than a line reaches beyond it; else it breaks, too

    // The box of all lines, without outline and shadow.
    QSizeF layoutSize() const;
    // The text alone, `scale` pixels for each unit. The layout box begins at (0, 0); outline and shadow reach beyond.
    Image image(double scale = 1) const;

    bool operator==(const Text&) const = default;
};

} // namespace vela
