#include "platform/composition/PatchRegistry.h"

namespace vela {
namespace {

class Resize : public Patch {
public:
    Input<Image> image{this, "image"};
    Input<int> width{this, "width", 0, {.help = "In pixels; 0: by the picture's proportions", .maximum = 16384}};
    Input<int> height{this, "height", 0, {.maximum = 16384}};
    Output<Image> result{this, "image"};

    bool execute(const Execution&) override {
        const QSizeF size = image().size();
        QSizeF wanted(std::min(width(), 16384), std::min(height(), 16384));
        if (wanted.isNull() || size.isEmpty() || image().isInfinite()) {
            result = image();
            return true;
        }
        if (!wanted.width()) wanted.setWidth(std::max(1.0, std::round(wanted.height() * size.width() / size.height())));
        if (!wanted.height())
            wanted.setHeight(std::max(1.0, std::round(wanted.width() * size.height() / size.width())));
        result = image().fitted(QRectF(QPointF(), wanted));
        return true;
    }
};

const bool registered =
    PatchRegistry::add<Resize>({"Resize", "Picture", "Gives a picture another size in pixels.",
                                R"("small": {"class": "Resize", "image": "=camera", "width": 320})"});

} // namespace
} // namespace vela
