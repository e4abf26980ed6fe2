#include "platform/graphics/PictureFile.h"

#include <QImageReader>
#include <algorithm>

namespace vela {

QImage readPicture(QImageReader& reader, qint64 most) {
    const QSize whole = reader.size();
    if (const qint64 allowed = qint64(QImageReader::allocationLimit()) << 20; allowed > 0) // 0 for any number
        most = std::min(most, allowed);
    const int each = std::max(4, QImage::toPixelFormat(reader.imageFormat()).bitsPerPixel() / 8);
    const auto part = [](int side, int eighths) { return (qint64(side) * eighths + 7) / 8; };
    int eighths = 8; // the steps in which JPEG files can be read smaller at no cost
    while (eighths > 1 && part(whole.width(), eighths) * part(whole.height(), eighths) * each > most) --eighths;
    if (eighths < 8) reader.setScaledSize({int(part(whole.width(), eighths)), int(part(whole.height(), eighths))});
    return reader.read();
}

} // namespace vela
