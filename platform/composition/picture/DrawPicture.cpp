#include "platform/composition/DrawingPatch.h"
#include "platform/composition/PatchRegistry.h"
#include "platform/composition/Placement.h"

namespace vela {
namespace {

class DrawPicture : public DrawingPatch {
public:
    Input<Image> image{this, "image"};
    Placement place{this, 0, 0, "0: by the picture's proportions; both 0: as large as the frame allows"};
    Input<int> fit{
        this, "fit", 0, {.help = "When the box has other proportions", .menuItems = {"Stretch", "Fit", "Fill"}}};
    Input<double> radius{this, "radius", 0, {.help = "Of the box's corners", .minimum = 0}};
    Look look{this};
    Input<Image> mask{this, "mask", {}, {.help = "Its alpha weighs the picture; stretched over it"}};

    bool execute(const Execution& frame) override {
        const QSizeF picture = image().size();
        box_ = {place.width, place.height};
        if (picture.isEmpty() || image().isInfinite()) {
            if (box_.isEmpty()) box_ = frame.size;
            return true;
        }
        if (box_.isNull()) box_ = picture.scaled(frame.size, Qt::KeepAspectRatio);
        if (!box_.width()) box_.setWidth(box_.height() * picture.width() / picture.height());
        if (!box_.height()) box_.setHeight(box_.width() * picture.height() / picture.width());
        return true;
    }

    void draw(Canvas& canvas) const override {
        if (!image() || look.opacity <= 0) return;
        const CanvasScope scope(canvas, place.transform(box_));
        QRectF area(QPointF(), box_);
        if (radius > 0) canvas.clip(roundedBox(area, radius));
        Image picture = image;
        if (fit == 1) {
            const QSizeF size = picture.size().scaled(box_, Qt::KeepAspectRatio);
            area = {QPointF((box_.width() - size.width()) / 2, (box_.height() - size.height()) / 2), size};
        } else if (fit == 2 && !picture.isInfinite()) {
            QRectF visible = picture.extent();
            const QPointF middle = visible.center();
            visible.setSize(box_.scaled(visible.size(), Qt::KeepAspectRatio));
            visible.moveCenter(middle);
            picture = picture.cropped(visible);
        }
        DrawStyle style = look.style();
        style.mask = mask;
        canvas.drawImage(picture, area, style);
    }

private:
    QSizeF box_;
};

const bool registered = PatchRegistry::add<DrawPicture>(
    {"Picture", "Picture", "Draws a picture.",
     R"("logo": {"class": "Picture", "image": "=camera", "x": 800, "y": 400, "height": 200})"});

} // namespace
} // namespace vela
