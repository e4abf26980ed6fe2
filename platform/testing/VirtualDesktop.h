#pragma once

#include <QProcess>

class QWidget;

namespace vela::testing {

// A display of our own with a real window manager, and a user at its keyboard and mouse. To be made before the
// application object, which then opens its windows there, and to outlive it.
class VirtualDesktop {
public:
    VirtualDesktop();
    ~VirtualDesktop();

    // The application goes on while the user acts, and may hear of it after these have returned.
    static void press(const QString& keys); // "space", "ctrl+v"
    static void click(const QPoint& onScreen);
    static void click(const QWidget* view); // in its middle
    // Runs xdotool with these words.
    static void act(const QStringList& words);

    // Shows the window there and waits until it has the keyboard.
    static bool open(QWidget* window, const QRect& place);
    // Waits until the display and the toolkit agree on that; the toolkit believes it sooner.
    static bool hasKeyboard(const QWidget* window);
    // As the window manager has stacked them.
    static bool isAbove(const QWidget* window, const QWidget* other);

private:
    QProcess display_, manager_;
};

} // namespace vela::testing
