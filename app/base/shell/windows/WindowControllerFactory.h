#pragma once

#include "platform/object/ClassRegistry.h"
#include "platform/ui/WindowController.h"

namespace vela {

// Which window to make, and how it is framed.
struct WindowControllerConfiguration {
    enum Style : unsigned { Titled = 1, Closable = 2, Miniaturizable = 4, Resizable = 8 };

    QString storyboardName, sceneIdentifier;
    bool releasedWhenClosed = false; // the next showing builds the window anew
    unsigned styleMask = Titled | Closable | Miniaturizable | Resizable;
};

// Makes windows by name. A window adds itself as "storyboard/scene" to `ClassRegistry<WindowController>`.
class WindowControllerFactory {
public:
    // Null when there is no such window.
    static Ref<WindowController> create(const WindowControllerConfiguration& configuration);
};

} // namespace vela
