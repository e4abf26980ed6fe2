#pragma once

#include <functional>

class QWidget;

namespace vela {

class WindowController;

// Windows of which the application has one, opened from menus and documents.

// Shows the window in front of the others, where no full-screen output covers it.
void showWindowOf(WindowController& controller);
// Whether it is open and not minimised.
bool isInSight(WindowController& controller);
// Closes the window when it is in sight, or shows it.
void toggleWindowOf(WindowController& controller);

// Documents know what their full-screen outputs cover: each brings a function that moves a window away from there. It
// must return at once when there is nothing to do.
void addWindowMover(std::function<void(QWidget* window)> move);
void moveWindowIfOccludedByAnyFullscreenOutputDestination(QWidget* window);

} // namespace vela
