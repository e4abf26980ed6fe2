#pragma once

class QWidget;

namespace vela {

// Asks the window manager to keep an ordinary window above that of its parent. The toolkit does so only for dialogs and
// tools, which many desktops don't let fill the screen. Where there is no X server to ask, nothing happens.
void keepAboveParent(QWidget* window);

} // namespace vela
