#pragma once

#include "platform/capture/Screens.h"
#include "platform/capture/portal/PortalSession.h"

namespace vela {

class CaptureRun;

// The displays and windows of a Wayland desktop, which its ScreenCast portal hands out through PipeWire.
//
// A token that restores a choice is used up by doing so, and means nothing on another machine. So it is kept in the
// user's settings and not in a show, which might not be saved in time.
//
// A request that was put is always seen to its end, also when its stream has gone: else the token would be lost, and
// GNOME's portal crashes, with all that it shares, when a dialog is withdrawn.
class PortalScreens : public Screens {
public:
    bool picksInDialog() const override { return true; }
    void forgetChoice(const QString& choice) override;
    Token captureDisplay(DisplayRequest request, CaptureReceiver receiver) override;
    Token captureWindow(WindowRequest request, CaptureReceiver receiver) override;

private:
    // What becomes of one choice of the user's, until he chooses anew.
    struct Choice {
        const QString name;
        const Queue queue{QStringLiteral("Screen cast request")}; // its token serves one request after the other
        std::atomic<bool> isRefused = false;
    };
    using ChoiceRef = std::shared_ptr<Choice>;

    Token start(PortalSession::Kind kind, DisplayRequest request, CaptureReceiver receiver);
    Result<void> attempt(CaptureRun& run, PortalSession::Kind kind, const DisplayRequest& request);
    Result<PortalSession::Grant> ask(PortalSession& session, PortalSession::Kind kind, bool showsCursor,
                                     const ChoiceRef& choice);
    ChoiceRef choiceNamed(const QString& name);
    // Does nothing when the user has chosen anew meanwhile.
    void storeToken(const ChoiceRef& choice, const QString& token);

    std::mutex mutex_; // also of the stored tokens
    QHash<QString, ChoiceRef> choices_;
};

} // namespace vela
