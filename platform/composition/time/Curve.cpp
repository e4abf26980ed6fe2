#include "platform/composition/PatchRegistry.h"
#include "platform/composition/time/Easing.h"
#include "platform/composition/time/FloatUtility.h"
#include "platform/data/Values.h"

#include <algorithm>
#include <cmath>

namespace vela {
namespace {

class Curve : public Patch {
public:
    Input<bool> loop{this, "loop", false, {.help = "Begins again after the last point"}};
    Output<double> value{this, "value"};
    Output<bool> isDone{this, "isDone", {.help = "The last point is reached"}};

    Curve() : Patch(TimeMode::Idle) {}

    QStringList plugInKeys() const override { return {QStringLiteral("points")}; }

    void setSerializedValue(const QVariant& stored, const QString&) override {
        for (const QVariant& entry : listValue(stored).value_or(QVariantList())) {
            const Structure point = portValue<Structure>(entry).value_or(Structure());
            const int easing = int(easingTitles.indexOf(point.at(2).toString()));
            points_.push_back({portValue<double>(point.at(0)).value_or(0), portValue<double>(point.at(1)).value_or(0),
                               unsigned(std::max(easing, 0))});
        }
        std::stable_sort(points_.begin(), points_.end(),
                         [](const Point& a, const Point& b) { return a.time < b.time; });
    }

    bool execute(const Execution& frame) override {
        if (points_.empty()) return true;
        double now = time(frame);
        const double end = points_.back().time;
        isDone = now >= end;
        if (loop && end > 0) now = std::fmod(now, end);
        const auto next =
            std::find_if(points_.begin(), points_.end(), [&](const Point& point) { return point.time > now; });
        if (next == points_.begin())
            value = next->value;
        else if (next == points_.end())
            value = points_.back().value;
        else {
            const Point& last = next[-1];
            const double phase = (now - last.time) / (next->time - last.time);
            value =
                last.value + (next->value - last.value) * FloatUtility::interpolateValue(float(phase), next->easing);
        }
        return true;
    }

private:
    struct Point {
        double time, value;
        unsigned easing; // of the way to this point
    };
    std::vector<Point> points_;
};

const bool registered = PatchRegistry::add<Curve>(
    {"Curve", "Time",
     "Leads a number through \"points\": [[seconds, value, easing], …]. "
     "Its clock is \"_time\", for example a Stopwatch.",
     R"("bounce": {"class": "Curve", "_time": "=clock", "points": [[0, 0], [0.5, 100, "Cubic out"], [0.8, 80, "Sine in out"]]})"});

} // namespace
} // namespace vela
