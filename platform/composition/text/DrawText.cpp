#include "platform/composition/DrawingPatch.h"
#include "platform/composition/PatchRegistry.h"
#include "platform/composition/Placement.h"
#include "platform/graphics/TextPicture.h"
#include "platform/threads/Queue.h"

#include <algorithm>

namespace vela {
namespace {

constexpr int MostLetters = 20'000; // a composition from elsewhere may bring a book, which takes minutes to set
constexpr Qt::Alignment horizontal[] = {Qt::AlignLeft, Qt::AlignHCenter, Qt::AlignRight};
constexpr Qt::Alignment vertical[] = {Qt::AlignTop, Qt::AlignVCenter, Qt::AlignBottom};

bool mayNeedOtherFonts(const QString& string) {
    return std::ranges::any_of(string, [](QChar each) { return each.unicode() > 0x17f; }); // beyond common Latin
}

class DrawText : public DrawingPatch {
public:
    Input<QString> string{this, "string"};
    Input<QString> font{this, "font", QStringLiteral("Inter")};
    Input<double> size{this, "size", 48, {.help = "Height of the letters' square", .minimum = 1, .maximum = 1080}};
    Input<int> weight{this, "weight", QFont::Normal, {.help = "400 regular, 700 bold", .minimum = 1, .maximum = 1000}};
    Input<bool> italic{this, "italic"};
    Input<QColor> color{this, "color", Qt::white};
    Placement place{this, 0, 0, "0: as large as the text; lines break within a given width"};
    Input<int> align{this, "align", 0, {.menuItems = {"Left", "Center", "Right"}}};
    Input<int> verticalAlign{this, "verticalAlign", 0, {.menuItems = {"Top", "Center", "Bottom"}}};
    Input<bool> shrink{this, "shrink", false, {.help = "Makes the letters smaller until the text fits into the box"}};
    Input<int> maximumLines{this, "maximumLines", 0, {.help = "What is beyond ends in \"…\"; 0: all"}};
    Input<double> lineSpacing{this, "lineSpacing", 1, {.minimum = 0, .maximum = 5}};
    Input<double> letterSpacing{this, "letterSpacing", 0};
    Input<double> outlineWidth{this, "outlineWidth", 0, {.minimum = 0, .maximum = 100}};
    Input<QColor> outlineColor{this, "outlineColor", Qt::black};
    Input<QColor> shadowColor{this, "shadowColor", Qt::transparent};
    Input<double> shadowX{this, "shadowX", 0}, shadowY{this, "shadowY", -2};
    Input<double> shadowRadius{this, "shadowRadius", 4, {.minimum = 0, .maximum = 200}};
    Input<bool> mayLag{this,
                       "mayLag",
                       false,
                       {.help = "For strangers' words: other scripts and emoji come when ready; not with shrink"}};
    Look look{this};
    Output<double> textWidth{this, "textWidth", {.help = "Of the lines as they are drawn"}};
    Output<double> textHeight{this, "textHeight"};

    bool execute(const Execution& frame) override {
        const Text described = describe();
        const bool lags = mayLag && !shrink && mayNeedOtherFonts(described.string);
        setTimeMode(lags ? TimeMode::Idle : TimeMode::None);
        const bool wasWaiting = std::exchange(isWaiting_, lags && !isTextSet(described));
        if (wasWaiting != isWaiting_ && frame.redraw) *frame.redraw = true;
        if (isWaiting_) {
            setInBackground(described);
            return true;
        }
        if (described != described_ || shrink) {
            text_ = described_ = described;
            if (shrink) shrinkToFit();
            layout_ = text_.layoutSize();
            textWidth = layout_.width();
            textHeight = layout_.height();
        }
        box_ = {place.width > 0 ? place.width() : layout_.width(),
                place.height > 0 ? place.height() : layout_.height()};
        return true;
    }

    void draw(Canvas& canvas) const override {
        if (isWaiting_ || text_.string.isEmpty() || look.opacity <= 0) return;
        const CanvasScope scope(canvas, place.transform(box_));
        canvas.drawText(text_, QRectF(QPointF(), box_), look.style());
    }

private:
    Text describe() const {
        return {.string = string().left(MostLetters),
                .family = font,
                .size = std::clamp(size(), 1.0, 1080.0),
                .weight = std::clamp(weight(), 1, 1000),
                .italic = italic,
                .color = color,
                .outlineWidth = outlineWidth,
                .outlineColor = outlineColor,
                .shadowColor = shadowColor,
                .shadowOffset = {shadowX, -shadowY},
                .shadowRadius = shadowRadius,
                .alignment = horizontal[std::min(align(), 2)] | vertical[std::min(verticalAlign(), 2)],
                .wrapWidth = place.width,
                .lineSpacing = lineSpacing,
                .letterSpacing = letterSpacing,
                .maximumLines = shrink ? 0 : maximumLines()};
    }

    // Each script loads a font of its own, and a few of them take longer than a frame.
    void setInBackground(const Text& text) {
        static const Queue typesetting(QStringLiteral("typesetting"));
        if (isSetting_->exchange(true)) return;
        typesetting.async([text, isSetting = isSetting_] {
            text.layoutSize();
            *isSetting = false;
        });
    }

    bool fits(QSizeF layout) const {
        return (place.width <= 0 || layout.width() <= place.width + 0.5) &&
               (place.height <= 0 || layout.height() <= place.height + 0.5) && !hasTooManyLines(layout);
    }

    bool hasTooManyLines(QSizeF layout) const {
        if (maximumLines <= 0) return false;
        Text cut = text_;
        cut.maximumLines = std::max(maximumLines(), int(cut.string.count(u'\n')) + 1); // no size undoes a break
        return layout.height() > cut.layoutSize().height() + text_.size * text_.lineSpacing / 2;
    }

    // Words stay whole, unless that takes letters of less than a quarter of the size, as for a long address.
    void shrinkToFit() {
        const double withBrokenWords = text_.size = largestSizeThatFits();
        text_.keepsWords = true;
        text_.size = largestSizeThatFits();
        if (text_.size >= withBrokenWords / 4) return;
        text_.keepsWords = false;
        text_.size = withBrokenWords;
    }

    // Up to the present one, which it leaves changed.
    double largestSizeThatFits() {
        if (fits(text_.layoutSize())) return text_.size;
        double small = 1, large = text_.size;
        while (large - small > 0.5) {
            text_.size = (small + large) / 2;
            (fits(text_.layoutSize()) ? small : large) = text_.size;
        }
        return small;
    }

    Text described_, text_; // as the ports say, and as it is drawn
    QSizeF layout_, box_;
    bool isWaiting_ = false; // the outputs stay as they were meanwhile
    const std::shared_ptr<std::atomic<bool>> isSetting_ = std::make_shared<std::atomic<bool>>(false);
};

const bool registered = PatchRegistry::add<DrawText>(
    {"Text", "Text", "Draws a text.",
     R"("name": {"class": "Text", "string": "=title", "size": 72, "weight": 700, "x": -800, "anchorX": -1, "width": 900, "maximumLines": 1, "shrink": true})"});

} // namespace
} // namespace vela
