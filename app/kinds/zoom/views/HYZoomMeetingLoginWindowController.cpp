#include "app/base/shell/MenuEntries.h"
#include "app/base/shell/windows/SharedWindows.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/kit/WarningRow.h"
#include "app/kinds/zoom/HYZoomSource.h"
#include "libs/networking/NMOnlineDefaults.h"
#include "platform/data/UserDefaults.h"
#include "platform/ui/Menu.h"
#include "platform/ui/TextField.h"
#include "platform/ui/WindowController.h"

namespace vela {

// The window for joining a meeting, a webinar or the demo room. It says that none can be joined.
class HYZoomMeetingLoginWindowController : public WindowController {
public:
    enum Login { Meeting, Webinar, DemoRoom };
    static HYZoomMeetingLoginWindowController& shared() {
        static auto& controller = *new Ref(make<HYZoomMeetingLoginWindowController>());
        return *controller;
    }

    Property<int> login{this, "login", Meeting};
    Computed<bool> isWebinar{this, "isWebinar", {"login"}, [this] { return login() == Webinar; }};
    Computed<bool> isDemoRoom{this, "isDemoRoom", {"login"}, [this] { return login() == DemoRoom; }};

private:
    QWidget* loadWindow() override {
        auto* warning = new WarningRow;
        Form form(nullptr, Form::Style::Preferences);
        form.bindTo(refOf(this)).wide(warning);
        warning->setMessage(WarningRow::Kind::Warning, HYZoomSource::unavailableText,
                            "Invite guests with a velaDial source, or capture the meeting's window.");
        form.gap();
        form.row("Meeting ID:", new TextField).shownIf("!isDemoRoom").setEnabled(false);
        form.row("Passcode:", new TextField).shownIf("!isDemoRoom").setEnabled(false);
        form.row("Your name:", new TextField).setEnabled(false);
        form.row("Email:", new TextField).shownIf("isWebinar").setEnabled(false);
        form.wide(new QWidget).addButton("Join", "join:").setEnabled(false);
        QWidget* window = form.view();
        window->setWindowTitle("Join Zoom Meeting");
        return window;
    }
};

namespace {

using Controller = HYZoomMeetingLoginWindowController;

void showLogin(Controller::Login login) {
    Controller::shared().login = login;
    showWindowOf(Controller::shared());
}

bool offersDemo(MenuItem& item) {
    const NMOnlineDefaults& defaults = NMOnlineDefaults::sharedOnlineDefaults();
    const bool isOffered = defaults.objectForKey("HYZoomDemoMeetingEnabled").toBool();
    const QString title = defaults.objectForKey("HYZoomDemoMeetingMenuItemTitle").toString();
    if (!title.isEmpty()) item.setTitle(title);
    item.setHidden(!isOffered);
    return isOffered;
}

const bool added = addApplicationAction("showZoomMeetingLogin:",
                                        [](const ActionSender&) {
                                            showLogin(UserDefaults::standard().boolValue("ZoomMeetingIsWebinar")
                                                          ? Controller::Webinar
                                                          : Controller::Meeting);
                                        }) &&
                   addMenuEntry(
                       {"Window", 32, "Join Demo Meeting…", "showZoomMeetingLoginWithDemo:"},
                       [](const ActionSender&) { showLogin(Controller::DemoRoom); }, offersDemo);

} // namespace

} // namespace vela
