#pragma once

#include <QImage>
#include <QUrl>

// What anybody in the world may send, cut down to what is safe to load and quick to draw.

namespace vela {

// Empty unless it is http or https: any other would let a stranger put this computer's files on air.
QUrl webAddressOrNone(const QUrl& address);

inline constexpr int LongestShownComment = 500, LongestShownName = 80;
inline constexpr int LongestKeptText = 10'000; // more than any platform lets people write
// At most `length` characters and then an ellipsis, without control characters and towers of accents, and with only the
// first few emoji.
QString shownText(const QString& text, int length);

// Made small. Null for what is no plain bitmap: a drawing could name files. Keep it off the main thread.
QImage authorPictureFrom(QByteArray data);

} // namespace vela
