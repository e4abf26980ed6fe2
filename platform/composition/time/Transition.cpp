#include "platform/composition/PatchRegistry.h"
#include "platform/composition/time/Easing.h"
#include "platform/composition/time/FloatUtility.h"

#include <algorithm>

namespace vela {
namespace {

class Transition : public Patch {
public:
    Input<bool> on{this, "on"};
    Input<double> duration{this, "duration", 0.5, {.help = "Seconds from off to on", .minimum = 0}};
    Input<double> outDuration{
        this, "outDuration", -1, {.help = "Seconds from on to off; below 0: as long as duration"}};
    Input<double> delay{this, "delay", 0, {.help = "Seconds before it begins to turn on", .minimum = 0}};
    Input<int> easing{this, "easing", 12, {.menuItems = easingTitles}};
    Input<bool> reset{this, "reset", false, {.help = "Signal: begins anew, from off"}};
    Output<double> value{this, "value", {.help = "0 when off, 1 when on"}};
    Output<bool> isOff{this, "isOff", {.help = "Off, and all the way there: what hyOut_Done wants"}};
    Output<bool> isMoving{this, "isMoving"};

    Transition() : Patch(TimeMode::Idle) {}

    bool execute(const Execution& frame) override {
        // The transition begins with the frame that turned it: the one before may be from minutes ago, when the layer
        // was last seen.
        const double now = time(frame);
        const double passed = on == wasOn_ && !reset ? std::max(0.0, now - last_) : 0;
        last_ = now;
        wasOn_ = on;

        if (reset) progress_ = waited_ = 0;
        waited_ = on ? waited_ + passed : 0;
        const double length = on || outDuration < 0 ? duration : outDuration;
        if (on && waited_ >= delay) move(std::min(passed, waited_ - delay), length, 1);
        if (!on) move(passed, length, 0);

        value = FloatUtility::interpolateValue(float(progress_), unsigned(easing()));
        isOff = !on && progress_ == 0;
        isMoving = progress_ != double(on());
        return true;
    }

private:
    void move(double seconds, double length, double goal) {
        const double step = length > 0 ? seconds / length : 1;
        progress_ = goal > progress_ ? std::min(goal, progress_ + step) : std::max(goal, progress_ - step);
    }

    double progress_ = 0, waited_ = 0, last_ = 0;
    bool wasOn_ = false;
};

const bool registered = PatchRegistry::add<Transition>(
    {"Transition", "Time", "Goes from 0 to 1 when something turns on, and back when it turns off.",
     R"("shown": {"class": "Transition", "on": "=hyIn_OnAir", "duration": 0.6})"});

} // namespace
} // namespace vela
