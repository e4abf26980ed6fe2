#pragma once

#include <QVariant>

namespace vela {

// Among the other attachments of a canvas's target: it may stay unused. When all that is drawn is one picture that
// fills it and is laid out like it, `finish` answers that picture in place of a copy, which may be BGRX; when nothing
// is drawn, one that is blank already; and when the same was drawn into the last target with the same mark, what came
// of that. What fills it may also be video, and then so is the result (NV12).
inline const QString SpareBufferAttachment = QStringLiteral("spareBuffer");
// The mark, which is the attachment's value: one for each that draws picture after picture. It keeps what was drawn
// last.
QVariant makeSpareMark();

} // namespace vela
