#include "platform/composition/PatchRegistry.h"
#include "platform/composition/time/Easing.h"
#include "platform/composition/time/FloatUtility.h"

#include <algorithm>

namespace vela {
namespace {

class Changeover : public Patch {
public:
    Input<QVariant> value{this, "value"};
    Input<bool> start{this, "start", false, {.help = "Signal: the value of the frame before gives way"}};
    Input<double> duration{this, "duration", 0.5, {.minimum = 0}};
    Input<int> easing{this, "easing", 12, {.menuItems = easingTitles}};
    Input<bool> reset{this, "reset", false, {.help = "Signal: at the value at once"}};
    Input<int> again{this,
                     "again",
                     HurryOn,
                     {.help = "When it is started on its way",
                      .menuItems = {"Hurry on", "Hurry to the nearer end", "Turn round halfway"}}};
    Output<double> part{this, "part", {.help = "From 0 to 1; 1 at rest"}};
    Output<QVariant> from{this, "from", {.help = "What goes; at rest the same as to"}};
    Output<QVariant> to{this, "to", {.help = "What comes"}};
    Output<bool> isMoving{this, "isMoving"};

    Changeover() : Patch(TimeMode::Idle) {}

    bool execute(const Execution& frame) override {
        const double now = time(frame), passed = std::max(0.0, now - last_);
        const double length = isWaiting_ ? std::min(duration(), hurriedDuration) : duration();
        if (length > 0) progress_ = std::clamp(progress_ + (goesBack_ ? -passed : passed) / length, 0.0, 1.0);
        last_ = now;

        if (start && !isWaiting_) beginNext();
        if (std::exchange(isFirst_, false) || reset || length <= 0) {
            progress_ = 1;
            isWaiting_ = goesBack_ = false;
        }
        if (isWaiting_ && progress_ == (goesBack_ ? 0 : 1)) {
            if (!goesBack_) from = to();
            progress_ = 0;
            isWaiting_ = goesBack_ = false;
        }
        if (!isWaiting_) to = value();
        isMoving = progress_ < 1;
        if (!isMoving()) from = to();
        part = isMoving() ? FloatUtility::interpolateValue(float(progress_), unsigned(easing())) : 1;
        return true;
    }

private:
    enum Again { HurryOn, HurryToNearerEnd, TurnRoundHalfway };
    static constexpr double hurriedDuration = 0.25; // of a change for whose end the next one waits

    void beginNext() {
        const bool isBeforeHalf = progress_ < 0.5;
        isWaiting_ = again != TurnRoundHalfway;
        goesBack_ = again == HurryToNearerEnd && isBeforeHalf;
        if (isWaiting_ || isBeforeHalf) return; // what has not been seen yet makes way for another
        from = to();
        progress_ = 1 - progress_;
    }

    double progress_ = 1, last_ = 0;
    bool isWaiting_ = false, goesBack_ = false, isFirst_ = true;
};

const bool registered = PatchRegistry::add<Changeover>(
    {"Changeover", "Time", "Keeps the value that was while a new one takes its place.",
     R"("change": {"class": "Changeover", "value": "=title", "start": "=press", "duration": 0.4})"});

} // namespace
} // namespace vela
