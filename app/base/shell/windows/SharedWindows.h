#pragma once

#include <functional>

class QWidget;

namespace vela {

class WindowController;

// Windows of which the application has one, opened from menus and documents.

// Shows the window in front of the others, where no full-screen output covers it.
void showWindowOf(WindowController& controller);
// Shows the window, or closes it when it is visible.
void toggleWindowOf(WindowController& controller);

// Documents know what their full-screen outputs cover: each brings a function that moves a window away from there. It
// must return at once when there is nothing to do.
void addWindowMover(std::function<void(QWidget* window)> move);
void moveWindowIfOccludedByAnyFullscreenOutputDestination(QWidget* window);

} // namespace vela
