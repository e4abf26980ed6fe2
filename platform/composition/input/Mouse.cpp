#include "platform/composition/PatchRegistry.h"

namespace vela {
namespace {

class Mouse : public Patch {
public:
    Output<double> x{this, "x", {.help = "From the middle of the frame"}}, y{this, "y", {.help = "Upwards"}};
    Output<bool> isDown{this, "isDown", {.help = "The left button"}}, isRightDown{this, "isRightDown"};
    Output<bool> clicked{this, "clicked", {.help = "Signal: the left button went down"}};

    Mouse() : Patch(TimeMode::Idle) {}

    bool execute(const Execution& frame) override {
        if (const auto& place = frame.arguments.mouseLocation) {
            x = (place->x() - 0.5) * frame.size.width();
            y = (place->y() - 0.5) * frame.size.height();
        }
        const int type = frame.arguments.event ? frame.arguments.event->type : 0;
        clicked = type == RendererEvent::LeftMouseDown;
        if (clicked || type == RendererEvent::LeftMouseUp) isDown = clicked();
        if (type == RendererEvent::RightMouseDown || type == RendererEvent::RightMouseUp)
            isRightDown = type == RendererEvent::RightMouseDown;
        return true;
    }
};

const bool registered = PatchRegistry::add<Mouse>(
    {"Mouse", "Input", "Follows the mouse over the program or the preview.", R"("mouse": {"class": "Mouse"})"});

} // namespace
} // namespace vela
