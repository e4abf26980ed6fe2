// What an X display has to show, as `Screens` describes it.
#pragma once

#include "capture/Screens.h"
#include "capture/x11/X11Connection.h"

namespace vela {

QList<DisplayInfo> readDisplays(const X11Connection& x);
QList<WindowInfo> readWindows(const X11Connection& x);
QImage readWindowIcon(const X11Connection& x, xcb_window_t window, int side);

} // namespace vela
