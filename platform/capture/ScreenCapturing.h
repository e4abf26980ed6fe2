// What the back ends of Screens share.
#pragma once

#include "platform/capture/CaptureRun.h"
#include "platform/capture/Screens.h"

namespace vela {

Error displayMissing();
Error windowMissing();
Error captureRefused();

// What the request asks for of a display of that size; an error when none of it is on the display.
Result<QRect> requestedArea(const QRect& area, QSize display);

// Finds the window anew, keeps it in the request, and tells the caller when its number is another. False when it is
// not on screen.
bool followWindow(const Screens& screens, WindowRequest& request, CaptureRun& run);

} // namespace vela
