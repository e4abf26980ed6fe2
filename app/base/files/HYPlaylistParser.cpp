#include "app/base/files/HYPlaylistParser.h"

#include "libs/foundation/Strings.h"
#include "platform/data/FileTypes.h"
#include "platform/data/Files.h"
#include "platform/data/Values.h"
#include "platform/media/Asset.h"

#include <QDir>
#include <QFileInfo>
#include <QHash>
#include <QRegularExpression>
#include <QStringDecoder>
#include <algorithm>

namespace vela {

namespace {

constexpr qint64 largestPlaylist = 64 << 20;
constexpr int parameterError = -50;

Error parsingError(const char* domain) {
    return {QString::fromLatin1(domain), parameterError};
}

// Null when there is no such file. What is no UTF-8 was written by an older player.
QString readText(const QUrl& url) {
    auto bytes = readFile(url.toLocalFile(), largestPlaylist);
    if (!bytes) return {};
    QStringDecoder decoder(QStringDecoder::Utf8);
    const QString text = decoder(*bytes);
    return decoder.hasError() ? QString::fromLatin1(*bytes) : text;
}

// Players write absolute paths, paths from the playlist's folder, those of Windows, or addresses of files.
QUrl fileNamed(const QString& name, const QUrl& playlist) {
    if (name.startsWith(QLatin1String("file:"))) return QUrl(name);
    const QString path = name.contains(u'/') ? name : QString(name).replace(u'\\', u'/');
    return QUrl::fromLocalFile(QFileInfo(playlist.toLocalFile()).dir().filePath(path));
}

QStringList linesOf(const QString& text) {
    static const QRegularExpression lineBreak(QStringLiteral("\r\n|[\n-\r\u0085\u2028\u2029]"));
    return text.split(lineBreak);
}

// The first line that holds each numbered name. "File12" holds "File1", too.
QHash<QString, QString> linesByName(const QStringList& lines) {
    static const QRegularExpression numbered(QStringLiteral("(?:File|Title|Length)([1-9][0-9]{0,8})"));
    QHash<QString, QString> result;
    for (const QString& line : lines) {
        for (auto matches = numbered.globalMatch(line); matches.hasNext();) {
            const auto match = matches.next();
            for (qsizetype digits = match.capturedLength(1); digits > 0; --digits) {
                QString& first = result[match.captured().chopped(match.capturedLength(1) - digits)];
                if (first.isNull()) first = line;
            }
        }
    }
    return result;
}

} // namespace

Result<QVariantList> HYPlaylistParser::parseM3U(const QUrl& url) {
    const QString text = url.isEmpty() ? QString() : readText(url);
    if (text.isNull()) return parsingError("M3U Parsing");
    const QString tag = QStringLiteral("#EXTINF:");
    QVariantList records;
    QVariantMap record; // what the line before says of the next file
    for (const QString& line : linesOf(text)) {
        if (const qsizetype begin = line.indexOf(tag); begin >= 0) {
            const QString entry = line.mid(begin + tag.size());
            const qsizetype comma = entry.indexOf(u',');
            record = {{HYPlaylistParserTrackDuration, leadingDecimal(entry.left(comma))}};
            const QStringList names = comma < 0 ? QStringList() : entry.mid(comma + 1).split(QStringLiteral(" - "));
            if (names.size() != 2) continue;
            record.insert(HYPlaylistParserTrackArtist, names[0]);
            record.insert(HYPlaylistParserTrackTitle, names[1]);
        } else if (!line.isEmpty() && !line.startsWith(u'#')) {
            record.insert(HYPlaylistParserTrackURL, fileNamed(line, url));
            records.append(std::exchange(record, {}));
        }
    }
    return records;
}

Result<QVariantList> HYPlaylistParser::parsePLS(const QUrl& url) {
    if (url.isEmpty()) return parsingError("PLS Parsing");
    const QStringList lines = linesOf(readText(url));
    auto find = [&](const QString& text) {
        return std::find_if(lines.begin(), lines.end(), [&](const QString& line) { return line.contains(text); });
    };
    const auto announcement = find(QStringLiteral("NumberOfEntries="));
    if (find(QStringLiteral("[playlist]")) == lines.end() || announcement == lines.end()) return QVariantList();
    const qint64 announced = leadingInteger(getSubstringOfString(*announcement, QStringLiteral("=")));
    const auto named = linesByName(lines);
    auto valueOf = [&](const QString& name) { return getSubstringOfString(named.value(name), QStringLiteral("=")); };
    // No more than there are lines, whatever the file says.
    const qint64 count = std::min<qint64>(announced, lines.size());
    QVariantList records;
    for (qint64 number = 1; number <= count; ++number) {
        const QString path = valueOf(QStringLiteral("File%1").arg(number));
        if (path.isEmpty()) continue;
        QVariantMap record{{HYPlaylistParserTrackNumber, quint64(number)},
                           {HYPlaylistParserTrackArtist, QStringLiteral("")},
                           {HYPlaylistParserTrackURL, fileNamed(path, url)}};
        const QString title = valueOf(QStringLiteral("Title%1").arg(number));
        const QString length = valueOf(QStringLiteral("Length%1").arg(number));
        if (!title.isNull()) record.insert(HYPlaylistParserTrackTitle, title);
        if (!length.isNull()) record.insert(HYPlaylistParserTrackDuration, leadingDecimal(length));
        records.append(record);
    }
    return records;
}

Result<QVariantList> HYPlaylistParser::parseFolder(const QUrl& url, const QStringList& allowedTypes) {
    if (url.isEmpty()) return parsingError("Folder Parsing");
    const QDir folder(url.toLocalFile());
    if (!folder.isReadable()) return posixError(folder.exists() ? EACCES : ENOENT, folder.path());
    QFileInfoList entries = folder.entryInfoList(QDir::AllEntries | QDir::NoDotAndDotDot, QDir::Unsorted);
    std::ranges::sort(entries, [](const QFileInfo& one, const QFileInfo& other) {
        return caseInsensitiveNumericCompare(one.fileName(), other.fileName()) < 0;
    });
    QVariantList records;
    quint64 place = 0;
    for (const QFileInfo& entry : std::as_const(entries)) {
        const quint64 number = place++;
        if (!allowedTypes.contains(typeIdentifierOfFile(entry.filePath()))) continue;
        records.append(QVariantMap{{HYPlaylistParserTrackURL, QUrl::fromLocalFile(entry.filePath())},
                                   {HYPlaylistParserTrackDuration, 0.0},
                                   {HYPlaylistParserTrackArtist, QStringLiteral("")},
                                   {HYPlaylistParserTrackTitle, QStringLiteral("")},
                                   {HYPlaylistParserTrackNumber, number}});
    }
    return records;
}

QString HYPlaylistParser::getSubstringOfString(const QString& text, const QString& separator) {
    const QStringList parts = text.split(separator);
    return parts.size() > 1 ? parts[1] : QString();
}

MediaTime HYPlaylistParser::durationOfMediaFile(const QUrl& url) {
    auto asset = Asset::open(url.toLocalFile());
    return asset ? (*asset)->duration() : MediaTime::zero();
}

QVariantMap HYPlaylistParser::metadataOfMediaFile(const Asset& asset) {
    QVariantMap record{
        {HYPlaylistParserTrackDuration, asset.duration().isNumeric() ? asset.duration().seconds() : 0.0}};
    auto insert = [&](const QString& key, const QString& text) {
        if (!text.isEmpty()) record.insert(key, text);
    };
    insert(HYPlaylistParserTrackTitle, asset.title());
    insert(HYPlaylistParserTrackArtist, asset.artist());
    insert(HYPlaylistParserTrackAlbum, asset.albumName());
    if (asset.year() != 0) record.insert(HYPlaylistParserTrackYear, asset.year());
    return record;
}

} // namespace vela
