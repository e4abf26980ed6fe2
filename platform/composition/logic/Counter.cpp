#include "platform/composition/PatchRegistry.h"
#include "platform/composition/logic/Signal.h"

#include <cmath>

namespace vela {
namespace {

class Counter : public Patch {
public:
    Input<bool> up{this, "up", false, {.help = "Signal"}}, down{this, "down", false, {.help = "Signal"}};
    Input<bool> reset{this, "reset", false, {.help = "Signal: back to the start"}};
    Input<double> start{this, "start", 0}, step{this, "step", 1};
    Input<double> minimum{this, "minimum", 0},
        maximum{this, "maximum", 0, {.help = "Not above the minimum: no bounds"}};
    Input<bool> wrap{this, "wrap", false, {.help = "Beyond one bound it goes on at the other"}};
    Output<double> count{this, "count"};

    bool execute(const Execution&) override {
        double value = count;
        if (isFirst_ || isFired(reset)) value = start;
        isFirst_ = false;
        if (isFired(up)) value += step;
        if (isFired(down)) value -= step;
        count = bounded(value);
        return true;
    }

private:
    double bounded(double value) const {
        const double low = minimum, high = maximum;
        if (high <= low || (value >= low && value <= high)) return value;
        if (!wrap) return std::clamp(value, low, high);
        const double span = high - low + std::max(std::abs(step()), 1e-9);
        return value - span * std::floor((value - low) / span);
    }

    bool isFirst_ = true;
};

const bool registered = PatchRegistry::add<Counter>(
    {"Counter", "Logic", "Counts signals.", R"("score": {"class": "Counter", "up": "=press"})"});

} // namespace
} // namespace vela
