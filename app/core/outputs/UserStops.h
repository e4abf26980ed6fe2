#pragma once

#include <QString>

namespace vela {

// Posted with a show or one of its outputs as sender, right before the user stops it at this computer. Whoever has a
// question then can ask it; a stop by remote control, or at quitting, has nobody to answer.
inline const QString UserWillStopNotification = QStringLiteral("UserWillStopNotification");

} // namespace vela
