#include "app/base/shell/windows/SharedWindows.h"

#include "platform/ui/WindowController.h"

namespace vela {

static std::vector<std::function<void(QWidget*)>>& movers() {
    static std::vector<std::function<void(QWidget*)>> movers;
    return movers;
}

void showWindowOf(WindowController& controller) {
    controller.showWindow();
    moveWindowIfOccludedByAnyFullscreenOutputDestination(controller.window());
}

bool isInSight(WindowController& controller) {
    return controller.isVisible() && !controller.window()->isMinimized();
}

void toggleWindowOf(WindowController& controller) {
    if (isInSight(controller))
        controller.close();
    else
        showWindowOf(controller);
}

void addWindowMover(std::function<void(QWidget*)> move) {
    movers().push_back(std::move(move));
}

void moveWindowIfOccludedByAnyFullscreenOutputDestination(QWidget* window) {
    for (const auto& move : movers()) move(window);
}

} // namespace vela
