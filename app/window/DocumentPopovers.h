#pragma once

#include "platform/ui/Popover.h"

#include <map>

namespace vela {

class Button;
class Show;

// The popovers of a show window's toolbar: at most one at its button, and one of each kind dragged off into a window.
class DocumentPopovers : public Object {
public:
    enum Content { ShowSettings = 1, RemoteDeviceSetups = 2, RemoteControlAccess = 5 };

    explicit DocumentPopovers(const Ref<Show>& document) : document_(document) {}

    // False while nobody has added a view for it.
    bool canShow(Content content) const;
    // Closes it when it is attached; else it opens at the button, which is on meanwhile.
    void handleActionForPopoverWithContent(Content content, Button* button);
    // Closes the attached one, whatever it shows, and the window of that content. True when it was the attached one.
    bool closePopoverWindowWithContent(Content content);
    void closeAllPopoversAndDetachedWindows();
    Ref<Popover> currentlyAttachedPopover() const;

private:
    Ref<ViewController> instantiateViewControllerForContent(Content content) const;

    const Weak<Show> document_;
    std::map<Content, Ref<Popover>> popovers_; // also those that have closed
};

// The views that are added for `Show` in these roles fill the popovers.
inline const QString RemoteDeviceSetupViewRole = QStringLiteral("remoteDeviceSetup");
inline const QString RemoteControlAccessViewRole = QStringLiteral("remoteControlAccess");

} // namespace vela
