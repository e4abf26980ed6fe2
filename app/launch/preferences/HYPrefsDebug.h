#pragma once

#include "app/base/shell/preferences/SS_PreferencePaneProtocol.h"

namespace vela {

class PopUpButton;
struct LogDomainSetting;

// For developers and for support: how much each part of the application logs, and a few switches.
class HYPrefsDebug : public SS_PreferencePaneProtocol {
public:
    HYPrefsDebug();
    void updatePopups();

protected:
    QWidget* loadView() override;

private:
    // The first entry of a pop-up stands for no stored level, the next ones for the levels from -1 on.
    void setLogLevel(const LogDomainSetting& setting, int index);
    QList<std::pair<const LogDomainSetting*, PopUpButton*>> popups_;
};

// Posted after one of the switches has changed.
inline const QString HYApplicationDebugFlagDidChange = QStringLiteral("HYApplicationDebugFlagDidChange");

} // namespace vela
