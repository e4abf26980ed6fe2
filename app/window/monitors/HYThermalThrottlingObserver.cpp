#include "app/window/monitors/HYThermalThrottlingObserver.h"

#include "app/core/show/HYShowController.h"
#include "app/core/show/Show.h"
#include "app/core/show/ShowAttachment.h"
#include "app/window/monitors/SystemFigures.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

namespace {

// Tells each show when the machine is too hot for it.
class HeatWarning : public ShowAttachment {
public:
    using ShowAttachment::ShowAttachment;

    void activate() override {
        token_ = HYThermalThrottlingObserver::shared().thermalState.observe(
            this,
            [troubles = show()->showController->troubles()](int state) {
                if (state == HYThermalThrottlingObserver::Critical)
                    troubles->tell("heat", {.text = "The computer is too hot and may switch itself off",
                                            .weight = Trouble::Weight::Error,
                                            .advice = "Cool it, or make the show lighter."});
                else
                    troubles->tell("heat", {.text = state == HYThermalThrottlingObserver::Serious
                                                        ? "The computer is hot and slows down"
                                                        : "",
                                            .advice = "Frames may be dropped."});
            },
            New | Initial);
    }
    void cleanup() override { token_.reset(); }

private:
    Token token_;
};

const bool added = addShowAttachment<HeatWarning>();

} // namespace

HYThermalThrottlingObserver& HYThermalThrottlingObserver::shared() {
    static auto& observer = *new Ref<HYThermalThrottlingObserver>(make<HYThermalThrottlingObserver>());
    return *observer;
}

void HYThermalThrottlingObserver::setup() {
    pollTimer_ =
        Timer(Queue("HYThermalThrottlingObserver", Queue::Serial, Queue::Quality::Utility), Seconds(1), [this] {
            const State state = stateOfZones("/sys/class/thermal");
            if (state == thermalState()) return;
            Queue::main().async([this, state] {
                if (state == thermalState()) return;
                thermalState = state;
                NotificationCenter::shared().post(HYThermalThrottlingDidChange, this, {{"thermalState", int(state)}});
            });
        });
}

HYThermalThrottlingObserver::State HYThermalThrottlingObserver::stateOfZones(const QString& folder) {
    constexpr int degree = 1000;
    State state = Nominal;
    for (const QFileInfo& zone : QDir(folder).entryInfoList({"thermal_zone*"}, QDir::Dirs)) {
        const int temperature = systemFigure(zone.filePath() + "/temp").toInt();
        for (const QFileInfo& point : QDir(zone.filePath()).entryInfoList({"trip_point_*_type"}, QDir::Files)) {
            const QByteArray type = systemFigure(point.filePath());
            const int limit = systemFigure(point.filePath().chopped(4) + "temp").toInt(), room = limit - temperature;
            if (limit <= 0) continue; // not set
            if (type == "passive") state = std::max(state, room <= 0 ? Serious : room <= 10 * degree ? Fair : Nominal);
            if ((type == "hot" || type == "critical") && room <= 5 * degree) state = Critical;
        }
    }
    return state;
}

} // namespace vela
