#pragma once

#include "platform/ui/WindowController.h"

namespace vela {

// A window that tells of the Escape key when nothing in it wants it.
class HYEventHandlingWindow : public WindowController {
protected:
    QWidget* loadWindow() override;
};

// Posted with the window's controller as sender.
inline const QString HYEventHandlingWindowReceivedESCKeyEventNotification =
    QStringLiteral("HYEventHandlingWindowReceivedESCKeyEventNotification");

} // namespace vela
