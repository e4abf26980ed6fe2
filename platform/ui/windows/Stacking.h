#pragma once

#include <functional>

class QDialog;
class QWidget;

namespace vela {

// The window to which the view belongs, also one in a panel or sheet of that window.
const QWidget* mainWindowOf(const QWidget* view);

// Asks the window manager to keep an ordinary window above that of its parent, while both are on one screen. The
// toolkit does so only for dialogs and tools, which many desktops don't let fill the screen. Where there is no X server
// to ask, nothing happens.
void keepAboveParent(QWidget* window);

// Shows a dialog on the window that it belongs to, which alone waits for it. Who works in another window keeps the
// keyboard, and the desktop marks the one that waits.
void openSheet(QDialog* sheet);

// Calls the handler once: when the user has finished the dialog, or when the window on which it stands has gone and
// took it along.
void whenOver(QDialog* dialog, std::function<void(bool isFinished)> handler);

// Keeps a window that belongs to no other above whichever one the user works in, and leaves that one the keyboard
// unless told otherwise. Before it is shown.
void keepInFront(QWidget* window, bool leavesKeyboard = true);

// While one is alive, windows that open leave the keyboard to the one that has it, and come up behind that.
class QuietOpening {
public:
    explicit QuietOpening(bool isWanted = true);
    ~QuietOpening();
    QuietOpening(const QuietOpening&) = delete;
    static bool isWanted();

private:
    const bool before_;
};

} // namespace vela
