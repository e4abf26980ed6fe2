#pragma once

#include <QImage>
#include <limits>

class QImageReader;

namespace vela {

// Lets the reader read that file, whatever its name says, without holding up others: see `beginningOfFile`.
void openPicture(QImageReader& reader, const QString& path);

// Reads the next picture, in the usual colours. One that takes more than `most` bytes, or than the reader allows, as
// large cameras take them, comes smaller.
QImage readPicture(QImageReader& reader, qint64 most = std::numeric_limits<qint64>::max());

// The picture in sRGB, as all is drawn, whatever colours its profile names.
QImage inUsualColors(QImage picture);

// Whether the picture is a drawing that names other files. Those are read from this computer when it is decoded, so a
// stranger's drawing would put them on air.
bool namesOtherFiles(const QByteArray& picture);

// Decodes a picture that may be a stranger's, upright as its camera noted it. Null for one that can't be read or names
// other files.
QImage strangersPicture(const QByteArray& picture);

} // namespace vela
