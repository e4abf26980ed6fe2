#pragma once

#include "platform/capture/CaptureReceiver.h"
#include "platform/capture/WindowInfo.h"
#include "platform/object/Object.h"

#include <map>

namespace vela {

struct DisplayInfo {
    uint32_t id = 0; // never 0, and the same as long as the name is
    QString name;    // as QScreen has it, which also tells when displays change
    QRect frame;     // pixels from the desktop's top left
    bool operator==(const DisplayInfo&) const = default;
};

struct DisplayRequest {
    uint32_t display = 0;
    QRect area; // pixels from the display's top left; what lies outside is cut off. Empty: all of it
    bool showsCursor = true;
    bool showsOwnWindows = true; // those of this program; they can't be left out where `picksInDialog`
    QString choice;              // see Screens::picksInDialog
};

struct WindowRequest {
    WindowInfo window; // looked for with Screens::findWindow at each try
    QString choice;    // see Screens::picksInDialog
    // May be empty. Called on the receiver's queue when another window was found in its place.
    std::function<void(const WindowInfo&)> foundAnew;
};

// The displays and windows of the desktop, and their pictures. Safe from any thread. Three back ends: X11Screens,
// PortalScreens and SimulatedScreens, each made by std::make_shared.
//
// Pictures are BGRX or BGRA and last 1/60 s. At most 60 come in a second, through the portal 100, and after the first
// they come only when something has changed: keep the last. They have the size that the display or window has at that
// moment. Sound is in PlayedSound.h.
class Screens : public std::enable_shared_from_this<Screens> {
public:
    // The portal in a Wayland session, else X11.
    static std::shared_ptr<Screens> shared();
    // Puts others in place, for those who ask from now on; null goes back to the desktop.
    static void setShared(std::shared_ptr<Screens> screens);
    virtual ~Screens() = default;

    // True under Wayland. There are no lists then, and a request's display or window is ignored: the desktop asks the
    // user. The answer is remembered on this machine under the request's `choice`, any name that the caller keeps, and
    // the dialog is not shown for it again. A refusal is remembered until the application ends, and so is that the user
    // stopped sharing. A dialog stays when its stream goes.
    virtual bool picksInDialog() const { return false; }
    // The next stream for that choice shows the dialog.
    virtual void forgetChoice(const QString&) {}

    // The main one first.
    virtual QList<DisplayInfo> displays() const { return {}; }
    std::optional<DisplayInfo> display(uint32_t id) const;
    // Dims it twice, for the eye and not for those who capture it. Returns when that is over.
    virtual void flashDisplay(uint32_t /*id*/) const {}
    // The windows of programs from front to back, also those that are covered or minimised; no panels and no desktop.
    virtual QList<WindowInfo> windows() const { return {}; }
    // The window itself, whatever its title is by now. When it has gone: the one that was opened in its place, with its
    // owner and title. That is none that was seen beside it, and none when there are several. Without a number, the
    // last on screen of that owner and title.
    std::optional<WindowInfo> findWindow(const WindowInfo& wanted) const;
    // The smallest that has at least this side, else the largest; null when the window has none.
    virtual QImage windowIcon(uint32_t /*number*/, int /*side*/) const { return {}; }

    // Each runs until its token goes. What is not there, or goes, is `Missing`.
    [[nodiscard]] virtual Token captureDisplay(DisplayRequest request, CaptureReceiver receiver) = 0;
    // Without the cursor; also while it is covered. A window that is minimised sends nothing.
    [[nodiscard]] virtual Token captureWindow(WindowRequest request, CaptureReceiver receiver) = 0;

private:
    mutable std::mutex mutex_;
    // What was open when a window that somebody looks for was last there, by its number and run.
    mutable std::map<std::pair<uint32_t, QString>, QList<WindowInfo>> openBeside_;
};

} // namespace vela
