#include "platform/composition/picture/FilterPatch.h"

namespace vela {
namespace {

class ZoomBlur : public FilterPatch {
public:
    Input<double> x{
        this, "x", 0, {.help = "Of the point; -1 is the left edge, 1 the right one", .minimum = -10, .maximum = 10}};
    Input<double> y{this, "y", 0, {.help = "-1 is the lower edge, 1 the upper one", .minimum = -10, .maximum = 10}};
    Input<double> amount{this, "amount", 0.1, {.minimum = 0, .maximum = 1}};
    Input<bool> keepSize{this, "keepSize", true, {.help = "Cuts off what reaches beyond the picture"}};

    FilterRef filter() const override {
        const QRectF area = image().extent();
        const QPointF center = area.center() + QPointF(x * area.width() / 2, -y * area.height() / 2);
        return amount > 0 ? filters::zoomBlur(center, amount) : nullptr;
    }
    bool keepsSize() const override { return keepSize; }
};

const bool registered =
    PatchRegistry::add<ZoomBlur>({"ZoomBlur", "Picture", "Smears a picture away from a point.",
                                  R"("rush": {"class": "ZoomBlur", "image": "=camera", "amount": 0.2})"});

} // namespace
} // namespace vela
