#include "app/base/shell/preferences/SS_PreferencePaneProtocol.h"

#include "platform/data/Bundle.h"
#include "platform/object/NotificationCenter.h"
#include "platform/ui/Images.h"

#include <algorithm>

namespace vela {

namespace {

std::vector<PreferencePaneMaker>& makers() {
    static auto& makers = *new std::vector<PreferencePaneMaker>; // filled before main
    return makers;
}

// Panes that are not named here stand at the end.
const QStringList& order() {
    static const QStringList order{"HYPrefsGeneral",    "HYPrefsAccounts",     "HYPrefsRemoteControl",
                                   "HYPrefsExtensions", "HYPrefsAudioDevices", "HYPrefsSoftwareUpdate",
                                   "HYPrefsDebug"};
    return order;
}

size_t place(const Ref<SS_PreferencePaneProtocol>& pane) {
    return size_t(order().indexOf(pane->paneID())); // the largest number when it isn't there
}

} // namespace

QString SS_PreferencePaneProtocol::paneName() const {
    return Bundle::main().localizedString("NMPrefPaneName", name_, className());
}

QString SS_PreferencePaneProtocol::paneToolTip() const {
    return Bundle::main().localizedString("NMPrefPaneToolTip", toolTip_, className());
}

QIcon SS_PreferencePaneProtocol::paneIcon() const {
    return imageNamed(icon_);
}

void SS_PreferencePaneProtocol::setPaneIcon(const QString& icon) {
    icon_ = icon;
    NotificationCenter::shared().post(SS_PreferencePaneIconDidChangeNotification, this);
}

bool addPreferencePane(PreferencePaneMaker make) {
    makers().push_back(std::move(make));
    return true;
}

QList<Ref<SS_PreferencePaneProtocol>> preferencePanes() {
    QList<Ref<SS_PreferencePaneProtocol>> panes;
    for (const auto& make : makers())
        if (const auto pane = make()) panes.append(pane);
    std::stable_sort(panes.begin(), panes.end(), [](const auto& a, const auto& b) { return place(a) < place(b); });
    return panes;
}

void selectPrefPane(const QString& paneID) {
    Actions::send("selectPrefPane:", {nullptr, paneID});
}

void openPreferencesWindowWithAccountsPane() {
    Actions::send("openPreferencesWindowWithAccountsPane:");
}

} // namespace vela
