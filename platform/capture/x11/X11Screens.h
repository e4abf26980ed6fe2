#pragma once

#include "platform/capture/Screens.h"

namespace vela {

// The displays and windows of the X server that DISPLAY names.
class X11Screens : public Screens {
public:
    QList<DisplayInfo> displays() const override;
    void flashDisplay(uint32_t id) const override;
    QList<WindowInfo> windows() const override;
    QImage windowIcon(uint32_t number, int side) const override;
    Token captureDisplay(DisplayRequest request, CaptureReceiver receiver) override;
    Token captureWindow(WindowRequest request, CaptureReceiver receiver) override;
};

} // namespace vela
