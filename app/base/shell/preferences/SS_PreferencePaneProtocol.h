#pragma once

#include "platform/ui/ViewController.h"

#include <QIcon>

namespace vela {

// A pane of the preferences window. Whoever brings settings brings their pane, in a file of its own:
//
//     class HYPrefsRemoteControl : public SS_PreferencePaneProtocol { ... loadView() ... };
//     static const bool added = addPreferencePane<HYPrefsRemoteControl>();
//
// The window makes its panes anew each time it opens, and their views when they are first shown.
class SS_PreferencePaneProtocol : public ViewController {
public:
    // Name and tool tip stand in for the texts "NMPrefPaneName" and "NMPrefPaneToolTip" of the string table that is
    // named after the class.
    SS_PreferencePaneProtocol(const QString& name, const QString& toolTip, const QString& icon)
        : name_(name), toolTip_(toolTip), icon_(icon) {}

    QString paneID() const { return className(); }
    QString paneName() const;
    QString paneToolTip() const;
    QIcon paneIcon() const;
    QWidget* paneView() { return view(); }

protected:
    void setPaneIcon(const QString& icon);

private:
    const QString name_, toolTip_;
    QString icon_;
};

// With the pane as sender.
inline const QString SS_PreferencePaneIconDidChangeNotification =
    QStringLiteral("SS_PreferencePaneIconDidChangeNotification");

using PreferencePaneMaker = std::function<Ref<SS_PreferencePaneProtocol>()>; // null when there is nothing to set
bool addPreferencePane(PreferencePaneMaker make);
template <typename Pane> bool addPreferencePane() {
    return addPreferencePane([] { return make<Pane>(); });
}
// New ones, in the order in which the window shows them.
QList<Ref<SS_PreferencePaneProtocol>> preferencePanes();

// Opens the preferences window on the pane of that identifier, "HYPrefsAccounts" for one.
void selectPrefPane(const QString& paneID);
// Shows the accounts' pane, unless the window is open: the user may be in the middle of something there.
void openPreferencesWindowWithAccountsPane();

} // namespace vela
