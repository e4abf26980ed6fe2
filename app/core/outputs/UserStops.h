#pragma once

#include <QString>

namespace vela {

// Posted with an output as sender, right before the user stops it at this computer, also with its show. Whoever has a
// question then can ask it; a stop by remote control, or at quitting, has nobody to answer.
inline const QString UserWillStopNotification = QStringLiteral("UserWillStopNotification");

} // namespace vela
