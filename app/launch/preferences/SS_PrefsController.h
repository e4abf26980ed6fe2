#pragma once

#include "app/base/shell/preferences/SS_PreferencePaneProtocol.h"
#include "platform/ui/WindowController.h"

class QBoxLayout;

namespace vela {

// The preferences window: a row of panes to choose from, and the chosen one below. Its size follows the pane.
class SS_PrefsController : public WindowController {
public:
    static SS_PrefsController& shared();

    // Builds the window unless it is open. The pane for debugging is there while the user default "Debug" is on, the
    // Shift key is held, or it is forced.
    void openPreferenceWindow(bool forceDebugPrefs = false);
    // Opens the window, too. An unknown identifier shows the first pane.
    void selectPane(const QString& paneID);
    QString selectedPane() const { return shown_ ? shown_->paneID() : QString(); }

protected:
    QWidget* loadWindow() override;

private:
    void show(const Ref<SS_PreferencePaneProtocol>& pane);
    QList<Ref<SS_PreferencePaneProtocol>> panes_;
    Ref<SS_PreferencePaneProtocol> shown_;
    QPointer<QBoxLayout> paneRow_;
};

} // namespace vela
