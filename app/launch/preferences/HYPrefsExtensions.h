#pragma once

#include "app/base/shell/extensions/VirtualDeviceAddOns.h"
#include "app/base/shell/preferences/SS_PreferencePaneProtocol.h"
#include "platform/threads/Queue.h"

class QLabel;

namespace vela {

class Button;

// Installs and removes what lets other programs see a show: the virtual camera and the virtual sound device.
class HYPrefsExtensions : public SS_PreferencePaneProtocol {
public:
    HYPrefsExtensions();

protected:
    QWidget* loadView() override;

private:
    struct Section {
        QWidget* view = nullptr;
        QLabel *status = nullptr, *lamp = nullptr;
        Button *install = nullptr, *remove = nullptr;
        void show(const QString& text, const QIcon& lampIcon, const QString& buttonTitle) const;
    };
    Section makeSection(const QString& title, const QString& helpTopic);
    void updateExtension();
    void changeCameraExtensionStatus();
    void updateAllStatuses();
    void changePlugIn(DevicePlugIn& plugIn, bool removesOutdated);

    Section extension_, plugIn_, audioDriver_;
    Token statusToken_;
    Timer timer_; // of the plug-ins, which tell nothing by themselves
};

} // namespace vela
