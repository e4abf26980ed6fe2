#include "graphics/TextLayout.h"

#include <QFontMetricsF>
#include <QGlyphRun>
#include <QRawFont>
#include <QTextLayout>
#include <algorithm>
#include <cmath>

namespace vela {

namespace {

// All texts are set at one size of the font and scaled from there, so that a text keeps its proportions at any size.
constexpr int fontSize = 128;
constexpr double endless = 1e6; // width of a line that never breaks

QFont fontOf(const Text& text, double scale) {
    QFont font;
    font.setFamilies({text.family, QStringLiteral("Noto Color Emoji")});
    font.setPixelSize(fontSize);
    font.setWeight(QFont::Weight(std::clamp(text.weight, 1, 1000)));
    font.setItalic(text.italic);
    font.setLetterSpacing(QFont::AbsoluteSpacing, text.letterSpacing / scale);
    font.setHintingPreference(QFont::PreferNoHinting);
    return font;
}

struct Line {
    QList<QGlyphRun> glyphs; // from the line's top left
    double width, height;
    bool isRightToLeft;
};

class Typesetter {
public:
    Typesetter(const Text& text, double scale)
        : font_(fontOf(text, scale)),
          width_(text.wrapWidth > 0 ? text.wrapWidth / scale : endless),
          most_(text.maximumLines > 0 ? size_t(text.maximumLines) : SIZE_MAX) {
        QStringList paragraphs = text.string.split(u'\n');
        for (qsizetype i = 0; i < paragraphs.size() && lines_.size() < most_; ++i) {
            set(paragraphs[i], i + 1 < paragraphs.size());
        }
    }
    const std::vector<Line>& lines() const { return lines_; }

private:
    void set(const QString& paragraph, bool hasMore) {
        QTextLayout layout(paragraph, font_);
        QTextOption option;
        option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
        layout.setTextOption(option);
        layout.beginLayout();
        while (lines_.size() < most_) {
            QTextLine line = layout.createLine();
            if (!line.isValid()) break;
            line.setLineWidth(width_);
            bool isCut =
                lines_.size() + 1 == most_ && (hasMore || line.textStart() + line.textLength() < paragraph.size());
            if (isCut) return setCut(paragraph.mid(line.textStart()), hasMore, paragraph.isRightToLeft());
            add(line, paragraph.isRightToLeft());
        }
        layout.endLayout();
    }

    // The last line, with "…" for what does not follow any more.
    void setCut(QString rest, bool hasMore, bool isRightToLeft) {
        QFontMetricsF metrics(font_);
        if (hasMore && metrics.horizontalAdvance(rest) <= width_) rest += QChar(0x2026);
        QTextLayout layout(metrics.elidedText(rest, Qt::ElideRight, width_), font_);
        QTextOption option;
        option.setTextDirection(isRightToLeft ? Qt::RightToLeft : Qt::LeftToRight);
        layout.setTextOption(option);
        layout.beginLayout();
        QTextLine line = layout.createLine();
        line.setLineWidth(endless);
        layout.endLayout();
        add(line, isRightToLeft);
    }

    void add(const QTextLine& line, bool isRightToLeft) {
        lines_.push_back({line.glyphRuns(), line.naturalTextWidth(), line.height(), isRightToLeft});
    }

    QFont font_;
    double width_;
    size_t most_;
    std::vector<Line> lines_;
};

} // namespace

TextLayout::TextLayout(const Text& text) {
    double scale = text.size / fontSize;
    if (!(scale > 0)) return;
    Typesetter typesetter(text, scale);
    auto toUnits = QTransform::fromScale(scale, scale);
    double widest = 0, height = 0;
    for (auto& line : typesetter.lines()) widest = std::max(widest, line.width);
    // Where there are several, those that are read from the right begin at the same place on the right.
    const auto share = [&](const Line& line) {
        if (text.alignment & Qt::AlignHCenter) return 0.5;
        return text.alignment & Qt::AlignRight || line.isRightToLeft ? 1. : 0.;
    };
    for (auto& line : typesetter.lines()) {
        QPointF start((widest - line.width) * share(line), height);
        for (auto& run : line.glyphs) {
            QRawFont font = run.rawFont();
            // The index of the pictures: they themselves are ten megabytes, and Qt would copy them.
            bool hasPictures = !font.fontTable("CBLC").isEmpty() || !font.fontTable("sbix").isEmpty();
            auto indexes = run.glyphIndexes();
            auto positions = run.positions();
            for (qsizetype i = 0; i < indexes.size(); ++i) {
                QPointF at = start + positions[i];
                if (hasPictures) {
                    QRectF box = font.boundingRect(indexes[i]).translated(at);
                    pictures.push_back({Image(font.alphaMapForGlyph(indexes[i])), toUnits.mapRect(box)});
                } else if (QPainterPath letter = font.pathForGlyph(indexes[i]); !letter.isEmpty()) {
                    letters.push_back(toUnits.map(letter.translated(at)));
                }
            }
        }
        height += line.height * text.lineSpacing;
    }
    if (!typesetter.lines().empty()) height += typesetter.lines().back().height * (1 - text.lineSpacing);
    size = QSizeF(widest, height) * scale;
}

} // namespace vela
