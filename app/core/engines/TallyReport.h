#pragma once

#include "app/core/interfaces/RenderedSource.h"

#include <map>

namespace vela {

class HYVideoLayer;
class HYVideoLayerSetting;

// What one engine tells the sources about their tally. Only those hear from it whose state changes, so sources that
// are not shown cost a frame nothing. Used by one thread at a time.
class TallyReport {
public:
    explicit TallyReport(const Object& holder) : holder_(holder) {}

    // The sources are at least in use, from the next `publish` on and until this is called again.
    void setSourcesInUse(const QList<Ref<RenderedSource>>& sources);
    // For this frame the sources of the variant have that state, unless they are only an unheard sound input or the
    // layer's composition names another one. So have those whose pictures they are drawn with. Of several states of a
    // source the highest counts. One that gets to the audience in a further place hears `wasTaken`. What a dissolve
    // still shows of the variant before is on air, too.
    void addSourcesOf(const HYVideoLayerSetting& setting, const HYVideoLayer& layer, HYTallyState state);
    // Ends the frame.
    void publish();

private:
    struct Use {
        HYTallyState state = HYTallyStateOff;
        int placesOnAir = 0; // the inputs by which the audience sees or hears it
    };
    using States = std::map<Weak<RenderedSource>, Use, std::owner_less<>>;
    Use& addShown(const Ref<RenderedSource>& source, HYTallyState state);
    void tell(const Weak<RenderedSource>& source) const;
    void tellDifferences(const States& before, const States& now) const;

    const Object& holder_;
    States inUse_, shown_, shownBefore_;
    std::optional<States> inUseBefore_; // until a change is published
};

} // namespace vela
