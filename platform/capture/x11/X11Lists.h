// What an X display has to show, as `Screens` describes it.
#pragma once

#include "platform/capture/Screens.h"
#include "platform/capture/x11/X11Connection.h"

namespace vela {

QList<DisplayInfo> readDisplays(const X11Connection& x);
QList<WindowInfo> readWindows(const X11Connection& x);
QImage readWindowIcon(const X11Connection& x, xcb_window_t window, int side);

} // namespace vela
