#include "platform/composition/Macro.h"
#include "platform/composition/PatchRegistry.h"
#include "platform/composition/Placement.h"
#include "platform/graphics/Filters.h"

namespace vela {
namespace {

class Group : public Macro {
public:
    Input<double> x{this, "x", 0}, y{this, "y", 0, {.help = "Upwards"}};
    Input<double> scale{this, "scale", 1}, scaleX{this, "scaleX", 1}, scaleY{this, "scaleY", 1};
    Input<double> rotation{this, "rotation", 0, {.help = "Degrees, anticlockwise"}};
    Look look{this};
    Input<double> clipWidth{
        this, "clipWidth", 0, {.help = "Shows only what lies in a box around the group's middle; 0: all"}};
    Input<double> clipHeight{this, "clipHeight", 0};
    Input<double> clipX{this, "clipX", 0, {.help = "Moves that box"}}, clipY{this, "clipY", 0};
    Input<double> blur{this, "blur", 0, {.minimum = 0, .maximum = 500}};
    Input<bool> isolated{this, "isolated", false, {.help = "Blend modes inside count among the pieces alone"}};

    bool execute(const Execution& frame) override {
        pixelsPerUnit_ = frame.pixelsPerUnit;
        return Macro::execute(frame);
    }

    void draw(Canvas& canvas) const override {
        if (look.opacity <= 0) return;
        const CanvasScope scope(canvas, QTransform::fromScale(scale * scaleX, scale * scaleY) *
                                            QTransform().rotate(-rotation) * QTransform::fromTranslate(x, -y));
        clip(canvas);
        // What is drawn one by one differs from a group only when pieces overlap or blend.
        const bool isOne = look.opacity < 1 || look.blendMode() != BlendMode::Over || blur > 0 || isolated;
        if (isOne) canvas.beginGroup(style());
        drawInside(canvas);
        if (isOne) canvas.endGroup();
    }

private:
    void clip(Canvas& canvas) const {
        constexpr double endless = 100'000;
        if (clipWidth <= 0 && clipHeight <= 0) return;
        const QSizeF size(clipWidth > 0 ? clipWidth() : endless, clipHeight > 0 ? clipHeight() : endless);
        canvas.clip(QRectF(QPointF(clipX - size.width() / 2, -clipY - size.height() / 2), size));
    }

    GroupStyle style() const {
        GroupStyle style{.opacity = look.opacity, .blend = look.blendMode()};
        if (blur > 0) style.filters.push_back(filters::gaussianBlur(blur * pixelsPerUnit_));
        return style;
    }

    double pixelsPerUnit_ = 1;
};

const bool registered = PatchRegistry::add<Group>(
    {"Group", "Group", "Moves, turns, fades, clips and blurs what is drawn inside, as one.",
     R"("panel": {"class": "Group", "x": -400, "opacity": "=shown", "nodes": {"back": {"class": "Rectangle"}}})"});

} // namespace
} // namespace vela
