#pragma once

#include "object/Result.h"

#include <QByteArray>

namespace vela {

// The file is there whole or as it was before, and on disk when this returns.
Result<void> writeFileAtomically(const QString& path, const QByteArray& data);
// At most `limit` bytes; larger files are an error.
Result<QByteArray> readFile(const QString& path, qint64 limit = qint64(1) << 31);
// Copies a file or a whole folder; never over an existing one. Nothing is left behind by a failure.
Result<void> copyItem(const QString& from, const QString& to);
Result<void> removeItem(const QString& path);
// Puts `replacement` in the place of `path`, which is whole at every moment.
Result<void> replaceItem(const QString& path, const QString& replacement);
// An empty folder on the volume of `path`, for building its replacement.
Result<QString> replacementFolder(const QString& path);

// One plain component that may become a file name: not empty, "." or "..", without "/" or control characters.
bool isPlainFileName(const QString& name);

Result<QByteArray> extendedAttribute(const QString& path, const QString& name);
Result<void> setExtendedAttribute(const QString& path, const QString& name, const QByteArray& value);

} // namespace vela
