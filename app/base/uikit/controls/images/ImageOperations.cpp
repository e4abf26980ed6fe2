#include "app/base/uikit/controls/images/ImageOperations.h"

#include "platform/graphics/PictureFile.h"
#include "platform/ui/Images.h"

#include <QCryptographicHash>
#include <QFileInfo>
#include <QGuiApplication>
#include <QImageReader>
#include <QPainter>
#include <QStandardPaths>
#include <cmath>

namespace vela {

namespace {

QIcon dot(const QColor& color) {
    return highResolutionImage({16, 16}, [color](QPainter& painter) {
        painter.setPen(Qt::NoPen);
        painter.setBrush(color);
        painter.drawEllipse(QPointF(8, 8), 4.5, 4.5);
    });
}

// Where desktops keep the pictures that they have made of files.
QString keptThumbnail(const QString& path) {
    const QByteArray url = QUrl::fromLocalFile(QFileInfo(path).absoluteFilePath()).toEncoded();
    const QString name = QCryptographicHash::hash(url, QCryptographicHash::Md5).toHex() + ".png";
    const QString folder = QStandardPaths::writableLocation(QStandardPaths::GenericCacheLocation) + "/thumbnails/";
    for (const char* size : {"x-large/", "large/", "normal/"})
        if (QFileInfo::exists(folder + size + name)) return folder + size + name;
    return {};
}

} // namespace

QIcon imageByFittingInSize(const QIcon& image, const QSizeF& size) {
    const QSizeF own = imageSize(image);
    if (own.isEmpty()) return {};
    const float scale = std::min(float(size.width() / own.width()), float(size.height() / own.height()));
    return imageByResizingToSize(image, {std::trunc(own.width() * scale), std::trunc(own.height() * scale)});
}

QIcon subimageWithRect(const QIcon& image, const QRectF& rect) {
    const QSizeF size = imageSize(image);
    return highResolutionImage(rect.size(), [image, rect, size](QPainter& painter) {
        drawImage(painter, QRectF(-rect.topLeft(), size), image);
    });
}

QImage pictureOnCheckerboard(const QImage& picture) {
    QImage shown(picture.size(), QImage::Format_RGB32);
    shown.fill(Qt::red); // seen as thin lines between the tiles
    QPainter painter(&shown);
    const int tile = std::max(2, std::max(shown.width(), shown.height()) / 15);
    for (int row = 0; row * tile < shown.height(); ++row)
        for (int column = 0; column * tile < shown.width(); ++column)
            painter.fillRect(QRectF(column * tile + 0.5, row * tile + 0.5, tile - 1, tile - 1),
                             (row ^ column) & 1 ? Qt::lightGray : Qt::gray);
    painter.drawImage(0, 0, picture);
    return shown;
}

QIcon createBadgeCounterImage(unsigned count, const QColor& backgroundColor) {
    return highResolutionImage({14, 14}, [=](QPainter& painter) {
        painter.setPen(Qt::NoPen);
        painter.setBrush(backgroundColor);
        painter.drawEllipse(QRectF(0, 0, 14, 14));
        QFont font = QGuiApplication::font();
        font.setPixelSize(10);
        font.setWeight(QFont::Medium);
        painter.setFont(font);
        painter.setPen(Qt::white);
        painter.drawText(QRectF(0, 0, 14, 14), Qt::AlignCenter, QString::number(std::min(count, 9u)));
    });
}

QIcon redDot() {
    static const QIcon icon = dot({242, 53, 74});
    return icon;
}
QIcon yellowDot() {
    static const QIcon icon = dot({255, 192, 75});
    return icon;
}
QIcon greenDot() {
    static const QIcon icon = dot({32, 187, 109});
    return icon;
}
QIcon grayDot() {
    static const QIcon icon = dot({128, 128, 128});
    return icon;
}

QIcon imageOfPicture(const QImage& picture, const QSizeF& points) {
    return highResolutionImage(
        points, [picture, points](QPainter& painter) { painter.drawImage(QRectF(QPointF(), points), picture); });
}

QIcon quickLookImageWithURL(const QUrl& url, const QSizeF& size) {
    if (!url.isLocalFile()) return {};
    const QString path = url.toLocalFile();
    for (const QString& file : {path, keptThumbnail(path)}) {
        if (file.isEmpty()) continue;
        QImageReader reader;
        openPicture(reader, file);
        reader.setAutoTransform(true);
        if (!reader.canRead()) continue;
        const QSize own = reader.size(), shown = own.scaled((size * 2).toSize(), Qt::KeepAspectRatio); // for 2x screens
        if (own.isValid() && own.width() > shown.width()) reader.setScaledSize(shown);
        const QImage picture = reader.read();
        if (picture.isNull()) continue;
        return imageOfPicture(picture, QSizeF(picture.size()).scaled(size, Qt::KeepAspectRatio));
    }
    return {};
}

} // namespace vela
