#include "app/core/sources/base/SourceTally.h"

namespace vela {

void SourceTally::update(HYTallyState state, const Object& holder) {
    Notices notices;
    {
        std::lock_guard lock(mutex_);
        std::erase_if(reports_, [&](const Report& one) { return one.address == &holder || one.holder.expired(); });
        if (state != HYTallyStateOff) reports_.push_back({&holder, holder.weak_from_this(), state});
        HYTallyState highest = HYTallyStateOff;
        for (const Report& report : reports_) highest = std::max(highest, report.state);
        if (highest != published_()) published_.set(highest, notices);
    }
    notices.deliver();
}

} // namespace vela
