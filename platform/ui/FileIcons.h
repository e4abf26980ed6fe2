#pragma once

#include <QAbstractFileIconProvider>
#include <QMimeType>

// The desktop's icons, by what kind of file it is.

namespace vela {

// Asks the disk, so it belongs into a `lookAtFile`. Invalid when there is no such file.
QMimeType kindOfFile(const QString& path);
// Null for an invalid kind. Main thread.
QIcon iconForKind(const QMimeType& kind);
// For file panels: it goes by the extensions of files, while the toolkit's own opens each of them. Main thread.
QAbstractFileIconProvider& iconsByName();

} // namespace vela
