#pragma once

#include "platform/frames/MediaTime.h"
#include "platform/object/Result.h"

#include <QUrl>
#include <QVariantList>

namespace vela {

class Asset;

// Turns a playlist file or a folder into records of its tracks, and reads what media files say of themselves. A record
// is a dictionary with the keys below; what is not known is missing. Every path is taken as it stands.
class HYPlaylistParser {
public:
    // Extended M3U, one record for each "#EXTINF:" with a path.
    static Result<QVariantList> parseM3U(const QUrl& url);
    // No records for what is no such playlist.
    static Result<QVariantList> parsePLS(const QUrl& url);
    // The files directly in the folder whose type is exactly one of these, by name.
    static Result<QVariantList> parseFolder(const QUrl& url, const QStringList& allowedTypes);

    // The second part of the text when it is split at every separator; null without one.
    static QString getSubstringOfString(const QString& text, const QString& separator);
    static MediaTime durationOfMediaFile(const QUrl& url); // zero when it can't be opened; nobody calls it yet
    static QVariantMap metadataOfMediaFile(const Asset& asset);
};

inline const QString HYPlaylistParserTrackURL = QStringLiteral("HYPlaylistParserTrackURL"); // a QUrl
inline const QString HYPlaylistParserTrackTitle = QStringLiteral("HYPlaylistParserTrackTitle");
inline const QString HYPlaylistParserTrackArtist = QStringLiteral("HYPlaylistParserTrackArtist");
inline const QString HYPlaylistParserTrackAlbum = QStringLiteral("HYPlaylistParserTrackAlbum");
inline const QString HYPlaylistParserTrackYear = QStringLiteral("HYPlaylistParserTrackYear");
inline const QString HYPlaylistParserTrackDuration = QStringLiteral("HYPlaylistParserTrackDuration"); // seconds
inline const QString HYPlaylistParserTrackNumber = QStringLiteral("HYPlaylistParserTrackNumber");

} // namespace vela
