#pragma once

#include <QImage>

class QImageReader;

namespace vela {

// Reads the next picture. One that is larger than the reader allows, as large cameras take them, comes smaller.
QImage readPicture(QImageReader& reader);

} // namespace vela
