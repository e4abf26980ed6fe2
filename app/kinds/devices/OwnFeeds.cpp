#include "app/kinds/devices/OwnFeeds.h"

#include <algorithm>
#include <vector>

namespace vela {

namespace {

auto& kinds() {
    static std::vector<std::function<bool(const NMMCaptureDevice&, const Show&)>> all;
    return all;
}

} // namespace

bool addOwnFeeds(std::function<bool(const NMMCaptureDevice&, const Show&)> isOwnFeed) {
    kinds().push_back(std::move(isOwnFeed));
    return true;
}

bool isOwnFeed(const NMMCaptureDevice& device, const Show* show) {
    return show && std::ranges::any_of(kinds(), [&](const auto& isOwn) { return isOwn(device, *show); });
}

} // namespace vela
