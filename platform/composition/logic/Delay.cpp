#include "platform/composition/CompositionLog.h"
#include "platform/composition/PatchRegistry.h"

#include <algorithm>
#include <deque>

namespace vela {
namespace {

class Delay : public Patch {
public:
    Input<QVariant> value{this, "value"};
    Input<double> seconds{this, "seconds", 1, {.minimum = 0, .maximum = 3600}};
    Output<QVariant> result{this, "value", {.help = "Nothing until the first value is due"}};

    Delay() : Patch(TimeMode::Idle) {}

    bool execute(const Execution& frame) override {
        const double now = time(frame);
        for (Change& each : waiting_) each.since = std::min(each.since, now); // the time may jump back, as in a loop
        if (value.changed()) add({now, value});
        while (!waiting_.empty() && waiting_.front().since + seconds <= now) {
            result = waiting_.front().value;
            waiting_.pop_front();
        }
        return true;
    }

private:
    struct Change {
        double since;
        QVariant value;
    };
    // Of too many the newest give way, or none would ever be due.
    void add(const Change& change) {
        constexpr size_t most = 1000;
        if (waiting_.size() == most) {
            waiting_.pop_back();
            logComposition(
                QStringLiteral("Patch %1 keeps %2 values at most, and leaves some out").arg(name()).arg(most));
        }
        waiting_.push_back(change);
    }

    std::deque<Change> waiting_;
};

const bool registered = PatchRegistry::add<Delay>({"Delay", "Logic", "Passes a value on after a while.",
                                                   R"("later": {"class": "Delay", "value": "=on", "seconds": 0.3})"});

} // namespace
} // namespace vela
