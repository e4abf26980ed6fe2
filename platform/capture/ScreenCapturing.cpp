#include "platform/capture/ScreenCapturing.h"

namespace vela {

Error displayMissing() {
    return captureError(CaptureFault::Missing, QStringLiteral("Target display not found."));
}

Error windowMissing() {
    return captureError(CaptureFault::Missing, QStringLiteral("Target window not found."));
}

Error captureRefused() {
    return captureError(CaptureFault::Refused, QStringLiteral("Sharing the screen was refused."));
}

Result<QRect> requestedArea(const QRect& area, QSize display) {
    const QRect whole({}, display), inside = area.isEmpty() ? whole : area & whole;
    if (inside.isEmpty()) return captureError(CaptureFault::Failed, QStringLiteral("The area is not on the display."));
    return inside;
}

bool followWindow(const Screens& screens, WindowRequest& request, CaptureRun& run) {
    const auto found = screens.findWindow(request.window);
    if (!found || !found->isOnScreen()) return false;
    if (!found->isSameWindow(request.window) && request.foundAnew)
        run.post([tell = request.foundAnew, window = *found] { tell(window); });
    request.window = *found;
    return true;
}

} // namespace vela
