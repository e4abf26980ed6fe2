#include "platform/graphics/PictureFile.h"

#include "platform/data/FileTypes.h"
#include "platform/data/Gzip.h"

#include <QBuffer>
#include <QColorSpace>
#include <QImageReader>
#include <QXmlStreamReader>
#include <algorithm>
#include <cmath>

namespace vela {

static QByteArray formatOf(QByteArray picture) {
    QBuffer buffer(&picture);
    buffer.open(QIODevice::ReadOnly);
    return QImageReader::imageFormat(&buffer);
}

static bool isDrawing(const QByteArray& picture) {
    return formatOf(picture).startsWith("svg");
}

void openPicture(QImageReader& reader, const QString& path) {
    reader.setFileName(path);
    reader.setFormat(formatOf(beginningOfFile(path)));
    reader.setAutoDetectImageFormat(false);
}

// Whether the picture lies in the address itself, and is no drawing that may show others.
static bool isWholePicture(QStringView address) {
    const QStringView encoding = u"base64,";
    const QStringView encoded = address.mid(address.lastIndexOf(encoding) + encoding.size());
    return address.startsWith(u"data:image/") && !isDrawing(QByteArray::fromBase64(encoded.toLatin1()));
}

bool namesOtherFiles(const QByteArray& picture) {
    constexpr qsizetype largestDrawing = 256 << 20;
    if (!isDrawing(picture)) return false;
    const bool isPacked = picture.startsWith("\x1f\x8b");
    const auto drawing = isPacked ? unpackedData(picture, largestDrawing) : Result<QByteArray>(picture);
    if (!drawing) return true;
    QXmlStreamReader reader(*drawing);
    while (!reader.atEnd()) {
        const auto token = reader.readNext();
        if (token == QXmlStreamReader::ProcessingInstruction &&
            reader.processingInstructionTarget() == u"xml-stylesheet")
            return true;
        if (token != QXmlStreamReader::StartElement || reader.name() != u"image") continue;
        for (const auto& attribute : reader.attributes())
            if (attribute.name() == u"href" && !isWholePicture(attribute.value().trimmed())) return true;
    }
    return reader.hasError();
}

QImage readPicture(QImageReader& reader, qint64 most) {
    const QSize whole = reader.size();
    if (const qint64 allowed = qint64(QImageReader::allocationLimit()) << 20; allowed > 0) // 0 for any number
        most = std::min(most, allowed);
    const int each = std::max(4, QImage::toPixelFormat(reader.imageFormat()).bitsPerPixel() / 8);
    const auto part = [](int side, int eighths) { return (qint64(side) * eighths + 7) / 8; };
    int eighths = 8; // the steps in which JPEG files can be read smaller at no cost
    while (eighths > 1 && part(whole.width(), eighths) * part(whole.height(), eighths) * each > most) --eighths;
    if (eighths < 8) reader.setScaledSize({int(part(whole.width(), eighths)), int(part(whole.height(), eighths))});
    return inUsualColors(reader.read());
}

QImage inUsualColors(QImage picture) {
    QColorSpace colors = picture.colorSpace();
    // PNG files may mark sRGB by a curve that is nearly the same, for readers that know no better.
    constexpr float nearlyUsual = 2.2f, tolerance = 0.0005f; // Adobe's is 2.1992
    if (colors.transferFunction() == QColorSpace::TransferFunction::Gamma &&
        std::abs(colors.gamma() - nearlyUsual) < tolerance)
        colors.setTransferFunction(QColorSpace::TransferFunction::SRgb);
    if (!colors.isValid() || colors == QColorSpace::SRgb) return picture;
    picture.convertTo(picture.hasAlphaChannel() ? QImage::Format_ARGB32 : QImage::Format_RGB32);
    picture.setColorSpace(colors);
    picture.convertToColorSpace(QColorSpace::SRgb);
    return picture;
}

QImage strangersPicture(const QByteArray& picture) {
    if (namesOtherFiles(picture)) return {};
    QBuffer buffer(const_cast<QByteArray*>(&picture));
    QImageReader reader(&buffer);
    reader.setAutoTransform(true);
    return readPicture(reader);
}

} // namespace vela
