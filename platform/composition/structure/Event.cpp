#include "platform/composition/PatchRegistry.h"

#include <deque>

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
        if (events.changed()) gather();
        // Events pass one by one, with a frame without signal between them, or only the first would be noticed.
        const bool isNext = !received() && !waiting_.empty();
        if (isNext) {
            event = waiting_.front();
            waiting_.pop_front();
        }
        received = isNext;
        return true;
    }

private:
    void gather() {
        for (const QVariant& entry : events().list()) {
            const Structure candidate = portValue<Structure>(entry).value_or(Structure());
            if (candidate.value(QStringLiteral("id")).toString() == id()) waiting_.push_back(candidate);
        }
        while (waiting_.size() > longest) waiting_.pop_front();
    }

    static constexpr size_t longest = 1000;
    std::deque<Structure> waiting_;
};

const bool registered = PatchRegistry::add<Event>(
    {"Event", "Structure", "Waits for an event of the show.",
     R"("comment": {"class": "Event", "events": "=hyIn_Events", "id": "com.nemba.velacast.comments.received"})"});

} // namespace
} // namespace vela
