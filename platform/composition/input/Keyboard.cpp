#include "platform/composition/PatchRegistry.h"

namespace vela {
namespace {

class Keyboard : public Patch {
public:
    Output<bool> pressed{this, "pressed", {.help = "Signal"}};
    Output<QString> characters{this, "characters", {.help = "Of the last key"}};
    Output<int> keyCode{this, "keyCode"};

    Keyboard() : Patch(TimeMode::Idle) {}

    bool execute(const Execution& frame) override {
        const auto& event = frame.arguments.event;
        pressed = event && event->type == RendererEvent::KeyDown;
        if (!pressed) return true;
        characters = event->characters;
        keyCode = event->keyCode;
        return true;
    }
};

const bool registered = PatchRegistry::add<Keyboard>(
    {"Keyboard", "Input", "Tells which key is pressed.", R"("keys": {"class": "Keyboard"})"});

} // namespace
} // namespace vela
