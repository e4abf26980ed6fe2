#include "platform/composition/Macro.h"
#include "platform/composition/PatchRegistry.h"
#include "platform/graphics/Canvas.h"
#include "platform/graphics/PictureBudget.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace vela {
namespace {

class GroupPicture : public Macro {
public:
    Input<double> width{this, "width", 0, {.help = "Of the picture; 0: the frame's", .minimum = 0, .maximum = 20000}};
    Input<double> height{this, "height", 0, {.minimum = 0, .maximum = 20000}};
    Output<Image> image{this, "image"};

    bool isDrawing() const override { return false; }
    bool wantsEveryFrame() const override { return false; }

    bool execute(const Execution& frame) override {
        Execution inside = frame;
        bool hasChanged = false;
        inside.redraw = &hasChanged;
        inside.size = {width > 0 ? width() : frame.size.width(), height > 0 ? height() : frame.size.height()};
        Macro::execute(inside);
        const QSize size(pixels(inside.size.width() * frame.pixelsPerUnit),
                         pixels(inside.size.height() * frame.pixelsPerUnit));
        charge_.emplace(enable ? size : QSize());
        if (!enable || !charge_->isCovered())
            image = Image();
        else if (hasChanged || size != size_ || !image())
            redraw(size, frame.pixelsPerUnit);
        return true;
    }

private:
    static int pixels(double length) { return int(std::clamp(std::ceil(length - 0.01), 1.0, 16384.0)); }

    void redraw(QSize size, double scale) {
        if (!canvas_ || size != size_) canvas_ = std::make_unique<Canvas>(size);
        size_ = size;
        canvas_->setTransform(QTransform(scale, 0, 0, scale, size.width() / 2.0, size.height() / 2.0));
        drawInside(*canvas_);
        const bool isWhole = charge_->isCovered(); // with the groups inside
        const PixelBufferRef picture = canvas_->finish();
        image = picture && isWhole ? Image(picture) : Image();
    }

    std::unique_ptr<Canvas> canvas_;
    QSize size_;
    std::optional<PictureBudget::Charge> charge_;
};

const bool registered = PatchRegistry::add<GroupPicture>(
    {"GroupPicture", "Group",
     "Draws what is inside into a picture of its own, for filters, masks and "
     "perspective. Drawn anew only when something "
     "inside has changed.",
     R"("face": {"class": "GroupPicture", "width": 300, "height": 300, "nodes": {"dot": {"class": "Ellipse"}}})"});

} // namespace
} // namespace vela
