#pragma once

#include "ui/Actions.h"

#include <memory>

class QMenuBar;
class QUrl;

namespace vela {

class HYApplication;
class HYMenu;

// Brings the application up and takes it down, hands what comes from outside to its owner, and has the main menu. What
// the steps do comes by LaunchSteps, what stands in the menu by addMenuEntry, what is opened by addFileOpener and
// addURLOpener: nothing here changes when a service comes.
class HYAppDelegate : public Responder {
public:
    explicit HYAppDelegate(HYApplication& application);
    ~HYAppDelegate() override;
    static HYAppDelegate* shared();

    void finishLaunching();
    // Closes the windows, any of which may refuse, then ends the event loop.
    void terminate();

    // A web address of ours ("velacast2://api/v1/…") or a file. False when it isn't for us.
    bool open(const QString& fileOrUrl);
    bool handleURL(const QUrl& url);

    HYMenu& mainMenu() { return *mainMenu_; }
    // The main menu as a bar for a window of its own.
    QMenuBar* makeMenuBar(QWidget* window);

private:
    void buildMainMenu();
    void takeDown();

    HYApplication& application_;
    std::unique_ptr<HYMenu> mainMenu_;
    bool isDown_ = false;
};

} // namespace vela
