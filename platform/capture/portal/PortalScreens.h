#pragma once

#include "capture/Screens.h"
#include "capture/portal/PortalSession.h"

#include <QSet>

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
    Token start(PortalSession::Kind kind, DisplayRequest request, CaptureReceiver receiver);
    Result<void> attempt(CaptureRun& run, PortalSession::Kind kind, const DisplayRequest& request);
    Result<PortalSession::Grant> ask(PortalSession& session, PortalSession::Kind kind, const DisplayRequest& request);
    void refuse(const QString& choice);
    Queue queueFor(const QString& choice);

    std::mutex mutex_;
    QHash<QString, Queue> queues_; // by choice, whose token serves one request after the other
    QSet<QString> refused_;
};

} // namespace vela
