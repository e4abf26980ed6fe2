#pragma once

#include <QImage>
#include <limits>

class QImageReader;

namespace vela {

// Reads the next picture. One that takes more than `most` bytes, or than the reader allows, as large cameras take them,
// comes smaller.
QImage readPicture(QImageReader& reader, qint64 most = std::numeric_limits<qint64>::max());

} // namespace vela
