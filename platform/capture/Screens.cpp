#include "platform/capture/Screens.h"

#include "platform/capture/SharedBackEnd.h"
#include "platform/capture/portal/PortalScreens.h"
#include "platform/capture/x11/X11Screens.h"

namespace vela {

std::shared_ptr<Screens> Screens::shared() {
    return SharedBackEnd<Screens>::get([]() -> std::shared_ptr<Screens> {
        if (qgetenv("XDG_SESSION_TYPE") == "wayland") return std::make_shared<PortalScreens>();
        return std::make_shared<X11Screens>();
    });
}

void Screens::setShared(std::shared_ptr<Screens> screens) {
    SharedBackEnd<Screens>::set(std::move(screens));
}

std::optional<DisplayInfo> Screens::display(uint32_t id) const {
    for (auto& display : displays())
        if (display.id == id) return display;
    return std::nullopt;
}

std::optional<WindowInfo> Screens::findWindow(const WindowInfo& wanted) const {
    QList<WindowInfo> namesakes;
    for (auto& window : windows()) {
        if (window.isSameWindow(wanted)) return window;
        if (window.mayReplace(wanted)) namesakes.append(window);
    }
    if (namesakes.isEmpty() || (wanted.number && namesakes.size() > 1)) return std::nullopt;
    return namesakes.last();
}

} // namespace vela
