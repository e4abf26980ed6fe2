#include "app/kinds/social/comments/StrangersInput.h"

#include <QBuffer>
#include <QImageReader>

namespace vela {

QUrl webAddressOrNone(const QUrl& address) {
    return address.scheme() == u"http" || address.scheme() == u"https" ? address : QUrl();
}

static bool isEmoji(char32_t character) {
    return (character >= 0x1f000 && character < 0x20000) || QChar::category(character) == QChar::Symbol_Other;
}

QString shownText(const QString& text, int length) {
    constexpr int mostMarksInARow = 6; // more than any script needs
    constexpr char32_t joiner = 0x200d, asEmoji = 0xfe0f;
    const bool isCut = text.size() > length;
    if (isCut && text[length - 1].isHighSurrogate()) --length;
    int marks = 0, emojiLeft = std::max(4, length / 40); // each is a picture, which takes far longer than a letter
    char32_t before = 0;
    bool isKept = true;
    QString shown("");
    for (const char32_t character : text.left(length).replace(u'\t', u' ').toUcs4()) {
        if (QChar::category(character) == QChar::Other_Control && character != '\n') continue; // no font has them
        marks = QChar::isMark(character) ? marks + 1 : 0;
        if (isEmoji(character) || (character == asEmoji && !isEmoji(before)))
            isKept = emojiLeft-- > 0;
        else if (marks > 0 || character == joiner) // these go with what they follow
            isKept = isKept && marks <= mostMarksInARow;
        else
            isKept = true;
        if (isKept) shown += QStringView(QChar::fromUcs4(character));
        before = character;
    }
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
