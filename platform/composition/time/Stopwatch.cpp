#include "platform/composition/PatchRegistry.h"

#include <algorithm>

namespace vela {
namespace {

class Stopwatch : public Patch {
public:
    Input<bool> run{this, "run", true};
    Input<bool> reset{this, "reset", false, {.help = "At 0 as long as it is on"}};
    Output<double> seconds{this, "seconds"};

    Stopwatch() : Patch(TimeMode::Idle) {}

    bool execute(const Execution& frame) override {
        const double now = time(frame);
        // Not the time before it was started, which may be minutes when the layer was not seen.
        if (run && wasRunning_) seconds = seconds + std::max(0.0, now - last_);
        if (reset) seconds = 0;
        last_ = now;
        wasRunning_ = run;
        return true;
    }

private:
    double last_ = 0;
    bool wasRunning_ = false;
};

const bool registered =
    PatchRegistry::add<Stopwatch>({"Stopwatch", "Time", "Counts the seconds while it runs.",
                                   R"("clock": {"class": "Stopwatch", "run": "=on", "reset": "=press"})"});

} // namespace
} // namespace vela
