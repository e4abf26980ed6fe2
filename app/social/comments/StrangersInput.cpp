#include "social/comments/StrangersInput.h"

#include <QBuffer>
#include <QImageReader>

namespace vela {

QUrl webAddressOrNone(const QUrl& address) {
    return address.scheme() == u"http" || address.scheme() == u"https" ? address : QUrl();
}

QString shownText(const QString& text, int length) {
    constexpr int mostMarksInARow = 6; // more than any script needs
    const bool isCut = text.size() > length;
    if (isCut && text[length - 1].isHighSurrogate()) --length;
    const QList<uint> characters = QStringView(text).left(length).toUcs4();
    int marks = 0;
    const auto keep = [&](uint character) { return (marks = QChar::isMark(character) ? marks + 1 : 0) <= mostMarksInARow; };
    QString shown("");
    for (const uint character : characters)
        if (keep(character)) shown += QStringView(QChar::fromUcs4(character));
    return isCut ? shown + QChar(u'…') : shown;
}

QImage authorPictureFrom(QByteArray data) {
    constexpr int largestRead = 4096, largestKept = 128;
    QBuffer buffer(&data);
    QImageReader reader(&buffer);
    if (!QByteArrayList{"png", "jpeg", "gif", "webp", "bmp"}.contains(reader.format())) return {};
    if (std::max(reader.size().width(), reader.size().height()) > largestRead) return {};
    const QImage picture = reader.read();
    if (std::max(picture.width(), picture.height()) <= largestKept) return picture;
    return picture.scaled(largestKept, largestKept, Qt::KeepAspectRatio, Qt::SmoothTransformation);
}

} // namespace vela
