#pragma once

#include <QString>

namespace vela {

// Among a buffer's other attachments: its pixels are squares, such as those of a QR code, and stay so when enlarged.
inline const QString HardPixelsAttachment = QStringLiteral("hardPixels");

} // namespace vela
