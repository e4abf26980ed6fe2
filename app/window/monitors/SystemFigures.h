#pragma once

#include <QFile>

namespace vela {

// What a file of the kernel holds; empty when it can't be read. Some take their time: not for the main thread.
inline QByteArray systemFigure(const QString& path) {
    QFile file(path);
    return file.open(QFile::ReadOnly) ? file.readAll().trimmed() : QByteArray();
}

} // namespace vela
