#include "platform/composition/PatchRegistry.h"
#include "platform/composition/time/Easing.h"
#include "platform/composition/time/FloatUtility.h"

namespace vela {
namespace {

class Smooth : public Patch {
public:
    Input<double> target{this, "value", 0};
    Input<double> duration{this, "duration", 0.3, {.help = "Seconds to a new value", .minimum = 0}};
    Input<int> easing{this, "easing", 12, {.menuItems = easingTitles}};
    Input<bool> reset{this, "reset", false, {.help = "Signal: at the value at once"}};
    Output<double> value{this, "value"};

    Smooth() : Patch(TimeMode::Idle) {}

    bool execute(const Execution& frame) override {
        const double now = time(frame);
        if (isFirst_ || reset) value = from_ = goal_ = target;
        isFirst_ = false;
        if (goal_ != target) {
            from_ = value;
            goal_ = target;
            since_ = now;
        }
        const double passed = now - since_;
        const float phase = duration > 0 && passed >= 0 ? float(passed / duration) : 1;
        value =
            phase >= 1 ? goal_ : from_ + (goal_ - from_) * FloatUtility::interpolateValue(phase, unsigned(easing()));
        return true;
    }

private:
    double from_ = 0, goal_ = 0, since_ = 0;
    bool isFirst_ = true;
};

const bool registered =
    PatchRegistry::add<Smooth>({"Smooth", "Time", "Follows a number without jumps.",
                                R"("gentle": {"class": "Smooth", "value": "=level", "duration": 0.4})"});

} // namespace
} // namespace vela
