#pragma once

#include <QString>

namespace vela {

// What the key with that number of the window system types by itself in the layout that the user has now. Empty when
// it types nothing, the layout has no Latin letters, or there is no display to ask. From any thread.
QString characterInKeyboardLayout(int scanCode);

} // namespace vela
