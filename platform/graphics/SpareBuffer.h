#pragma once

#include <QString>

namespace vela {

// Among the other attachments of a canvas's target: it may stay unused. When all that is drawn is one picture that
// fills it and is laid out like it, `finish` answers that picture in place of a copy, which may be BGRX; when nothing
// is drawn, one that is blank already; and when this thread has drawn the same into the last such target, what came of
// that. What fills it may also be video, and then so is the result (NV12).
inline const QString SpareBufferAttachment = QStringLiteral("spareBuffer");

} // namespace vela
