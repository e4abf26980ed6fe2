#pragma once

#include <QString>

namespace vela {

// Posted on the main thread with the recording output as sender when a file is closed, with its QUrl under the key. Not
// for a recording that ends because its output or its show goes.
inline const QString HYFileWriterOutputDestinationDidStopNotification =
    QStringLiteral("HYFileWriterOutputDestinationDidStopNotification");
inline const QString HYFileWriterOutputDestinationDidStopNotificationURLKey = QStringLiteral("URL");

} // namespace vela
