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
    const auto open = windows();
    const auto isAmong = [](const QList<WindowInfo>& list, const WindowInfo& window) {
        return std::ranges::any_of(list, [&](const WindowInfo& each) { return each.isSameWindow(window); });
    };
    std::lock_guard lock(mutex_);
    auto& openBeside = openBeside_[{wanted.number, wanted.ownerRun}];
    if (isAmong(open, wanted)) openBeside = open;
    QList<WindowInfo> namesakes;
    for (const WindowInfo& window : open) {
        if (window.isSameWindow(wanted)) return window;
        if (window.isOnScreen() && window.mayReplace(wanted) && !isAmong(openBeside, window)) namesakes.append(window);
    }
    if (namesakes.isEmpty() || (wanted.number && namesakes.size() > 1)) return std::nullopt;
    return namesakes.last();
}

} // namespace vela
