#pragma once

#include "app/core/interfaces/RenderedSource.h"
#include "platform/object/Property.h"

#include <vector>

namespace vela {

// Who uses a source how. Publishes the highest state, when it changes. Safe from any thread.
class SourceTally {
public:
    explicit SourceTally(Property<HYTallyState>& published) : published_(published) {}

    // A holder that has gone no longer counts from the next report on.
    void update(HYTallyState state, const Object& holder);

private:
    struct Report {
        const Object* address;
        Weak<const Object> holder;
        HYTallyState state;
    };
    Property<HYTallyState>& published_;
    std::mutex mutex_;
    std::vector<Report> reports_;
};

} // namespace vela
