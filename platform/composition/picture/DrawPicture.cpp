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
        const QSizeF before = std::exchange(box_, boxIn(frame.size));
        if (box_ != before && frame.redraw) *frame.redraw = true;
        setTimeMode(place.width > 0 && place.height > 0 ? TimeMode::None : TimeMode::Idle); // the frame may change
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
    QSizeF boxIn(QSizeF frame) const {
        const QSizeF picture = image().size();
        QSizeF box(place.width, place.height);
        if (picture.isEmpty() || image().isInfinite()) return box.isEmpty() ? frame : box;
        if (box.isNull()) return picture.scaled(frame, Qt::KeepAspectRatio);
        if (!box.width()) box.setWidth(box.height() * picture.width() / picture.height());
        if (!box.height()) box.setHeight(box.width() * picture.height() / picture.width());
        return box;
    }

    QSizeF box_;
};

const bool registered = PatchRegistry::add<DrawPicture>(
    {"Picture", "Picture", "Draws a picture.",
     R"("logo": {"class": "Picture", "image": "=camera", "x": 800, "y": 400, "height": 200})"});

} // namespace
} // namespace vela
