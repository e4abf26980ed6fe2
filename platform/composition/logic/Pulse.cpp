#include "platform/composition/PatchRegistry.h"

namespace vela {
namespace {

class Pulse : public Patch {
public:
    Input<QVariant> value{this, "value"};
    Input<int> when{this, "when", 0, {.menuItems = {"Turns on", "Turns off", "Changes"}}};
    Input<bool> reset{this, "reset", false, {.help = "Signal: forgets the value before, as in the first frame"}};
    Output<bool> signal{this, "signal", {.help = "On for one frame"}};

    Pulse() : Patch(TimeMode::Idle) {}

    bool execute(const Execution&) override {
        if (reset) wasOn_ = false;
        const bool isOn = portValue<bool>(value).value_or(false);
        const bool hasChanged = value.changed() && !isFirst_ && !reset;
        const bool hasTurned = isOn != wasOn_;
        signal = when == 2 ? hasChanged : hasTurned && isOn == (when == 0);
        wasOn_ = isOn;
        isFirst_ = false;
        return true;
    }

private:
    bool wasOn_ = false, isFirst_ = true;
};

const bool registered = PatchRegistry::add<Pulse>(
    {"Pulse", "Logic", "Makes a signal out of a change.", R"("began": {"class": "Pulse", "value": "=on"})"});

} // namespace
} // namespace vela
