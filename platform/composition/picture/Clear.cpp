#include "platform/composition/DrawingPatch.h"
#include "platform/composition/PatchRegistry.h"
#include "platform/graphics/Canvas.h"

namespace vela {
namespace {

class Clear : public DrawingPatch {
public:
    Input<QColor> color{this, "color", Qt::black};

    void draw(Canvas& canvas) const override { canvas.clear(color); }
};

const bool registered = PatchRegistry::add<Clear>(
    {"Clear", "Picture", "Fills the frame with a colour, which replaces all below, other layers too.",
     R"("black": {"class": "Clear", "color": "#000000"})"});

} // namespace
} // namespace vela
