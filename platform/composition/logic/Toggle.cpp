#include "platform/composition/PatchRegistry.h"
#include "platform/composition/logic/Signal.h"

namespace vela {
namespace {

class Toggle : public Patch {
public:
    Input<bool> flip{this, "flip", false, {.help = "Signal: the other way round"}};
    Input<bool> turnOn{this, "turnOn", false, {.help = "Signal"}}, turnOff{this, "turnOff", false, {.help = "Signal"}};
    Input<bool> initial{this, "initial", false};
    Output<bool> isOn{this, "isOn"};

    bool execute(const Execution&) override {
        if (isFirst_) isOn = initial;
        isFirst_ = false;
        if (isFired(flip)) isOn = !isOn();
        if (isFired(turnOn)) isOn = true;
        if (isFired(turnOff)) isOn = false;
        return true;
    }

private:
    bool isFirst_ = true;
};

const bool registered = PatchRegistry::add<Toggle>(
    {"Toggle", "Logic", "Remembers whether something is on.", R"("light": {"class": "Toggle", "flip": "=press"})"});

} // namespace
} // namespace vela
