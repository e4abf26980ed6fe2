#pragma once

#include <functional>

namespace vela {

class NMMCaptureDevice;
class Show;

// For whoever sends shows over the network, where they are found as devices again. The function answers whether this
// device is what that show sends. Added before the program starts.
bool addOwnFeeds(std::function<bool(const NMMCaptureDevice&, const Show&)> isOwnFeed);

// Nobody gets such a device without choosing it: the show would see and hear itself.
bool isOwnFeed(const NMMCaptureDevice& device, const Show* show);

} // namespace vela
