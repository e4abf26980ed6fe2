#include "composition/PatchRegistry.h"

namespace vela {
namespace {

class Event : public Patch {
public:
    Input<Structure> events{this, "events", {}, {.help = "What hyIn_Events brings"}};
    Input<QString> id{this, "id", {}, {.help = "Whose events are wanted"}};
    Output<bool> received{this, "received", {.help = "Signal"}};
    Output<Structure> event{this, "event", {.help = "The last one"}};

    Event() : Patch(TimeMode::Idle) {}

    bool execute(const Execution&) override {
        received = false;
        if (!events.changed()) return true;
        for (const QVariant& entry : events().list()) {
            const Structure candidate = portValue<Structure>(entry).value_or(Structure());
            if (candidate.value(QStringLiteral("id")).toString() != id()) continue;
            event = candidate;
            received = true;
        }
        return true;
    }
};

const bool registered = PatchRegistry::add<Event>(
    {"Event", "Structure", "Waits for an event of the show.",
     R"("comment": {"class": "Event", "events": "=hyIn_Events", "id": "com.nemba.velacast.comments.received"})"});

} // namespace
} // namespace vela
