#include "platform/data/FileTypes.h"

#include "platform/data/FileLooks.h"

#include <QFileInfo>
#include <QMimeDatabase>
#include <algorithm>

namespace vela {

namespace {

struct Type {
    const char* identifier;
    const char* parents;    // separated by blanks, as are the next two
    const char* extensions; // the preferred one first
    const char* mimeTypes;  // by which content is recognised
    const char* description;
};

constexpr Type types[] = {
    {"public.item", "", "", "", "item"},
    {"public.content", "", "", "", "content"},
    {"public.data", "public.item", "", "", "document"},
    {"public.directory", "public.item", "", "", "folder"},
    {"public.folder", "public.directory", "", "", "folder"},
    {"com.apple.package", "public.directory", "", "", "package"},
    {"com.apple.application-bundle", "com.apple.package", "app", "", "application"},

    // Ours
    {"com.nemba.vela.show", "com.apple.package public.content", "hyshow", "", "velaCast document"},
    {"com.nemba.vela.template", "com.apple.package public.content", "hytemplate", "", "velaCast template"},
    {"com.apple.quartz-composer-composition", "public.data public.content", "qtz", "", "composition"},
    {"com.nemba.vela.layer", "com.apple.quartz-composer-composition", "hylayer", "", "velaCast layer"},
    {"com.nemba.vela.filter", "com.apple.quartz-composer-composition", "hyfilter", "", "velaCast filter"},
    {"com.nemba.vela.source", "com.apple.quartz-composer-composition", "hysource", "", "velaCast animation"},

    // Pictures
    {"public.image", "public.data public.content", "", "", "image"},
    {"public.jpeg", "public.image", "jpg jpeg jpe jfif", "image/jpeg", "JPEG image"},
    {"public.png", "public.image", "png", "image/png", "PNG image"},
    {"public.tiff", "public.image", "tiff tif", "image/tiff", "TIFF image"},
    {"com.compuserve.gif", "public.image", "gif", "image/gif", "GIF image"},
    {"com.microsoft.bmp", "public.image", "bmp dib", "image/bmp", "BMP image"},
    {"com.microsoft.ico", "public.image", "ico", "image/vnd.microsoft.icon", "Windows icon"},
    {"com.apple.icns", "public.image", "icns", "image/x-icns", "icon image"},
    {"public.heic", "public.image", "heic heif", "image/heif", "HEIF image"},
    {"public.avif", "public.image", "avif", "image/avif", "AVIF image"},
    {"org.webmproject.webp", "public.image", "webp", "image/webp", "WebP image"},
    {"public.svg-image", "public.image", "svg svgz", "image/svg+xml image/svg+xml-compressed", "SVG image"},
    {"public.jpeg-2000", "public.image", "jp2 j2k jpf jpx", "image/jp2", "JPEG 2000 image"},
    {"com.truevision.tga-image", "public.image", "tga", "image/x-tga", "TGA image"},
    {"com.adobe.photoshop-image", "public.image", "psd", "image/vnd.adobe.photoshop", "Photoshop image"},
    {"com.ilm.openexr-image", "public.image", "exr", "image/x-exr", "OpenEXR image"},
    {"public.pbm", "public.image", "pbm pgm ppm pnm",
     "image/x-portable-bitmap image/x-portable-graymap image/x-portable-pixmap", "PNM image"},

    // Films and sound
    {"public.audiovisual-content", "public.data public.content", "", "", "film or sound"},
    {"public.movie", "public.audiovisual-content", "", "", "movie"},
    {"public.video", "public.movie", "", "", "video"},
    {"com.apple.quicktime-movie", "public.movie", "mov qt", "video/quicktime", "QuickTime movie"},
    {"public.mpeg-4", "public.movie", "mp4 mpg4", "video/mp4", "MPEG-4 movie"},
    {"com.apple.m4v-video", "public.movie", "m4v", "video/x-m4v", "MPEG-4 movie"},
    {"public.mpeg", "public.movie", "mpg mpeg mpe m1v m75", "video/mpeg", "MPEG movie"},
    {"public.mpeg-2-video", "public.video", "m2v mpg2", "", "MPEG-2 video"},
    {"public.mpeg-2-transport-stream", "public.movie", "ts m2t tsv tsa", "video/mp2t", "MPEG-2 transport stream"},
    {"public.avchd-mpeg-2-transport-stream", "public.movie", "mts m2ts", "", "AVCHD movie"},
    {"public.avi", "public.movie", "avi vfw", "video/x-msvideo video/vnd.avi", "AVI movie"},
    {"public.3gpp", "public.movie", "3gp 3gpp", "video/3gpp", "3GPP movie"},
    {"public.3gpp2", "public.movie", "3g2 3gp2", "video/3gpp2", "3GPP2 movie"},
    {"public.dv-movie", "public.movie", "dv dif", "video/dv", "DV movie"},
    {"org.matroska.mkv", "public.movie", "mkv mk3d", "video/x-matroska", "Matroska movie"},
    {"org.webmproject.webm", "public.movie", "webm", "video/webm", "WebM movie"},
    {"com.adobe.flash.video", "public.movie", "flv f4v", "video/x-flv", "Flash video"},
    {"com.microsoft.windows-media-wmv", "public.movie", "wmv asf", "video/x-ms-wmv application/vnd.ms-asf",
     "Windows Media movie"},
    {"org.smpte.mxf", "public.movie", "mxf", "application/mxf", "MXF movie"},
    {"org.xiph.ogg-video", "public.movie", "ogv", "video/ogg", "Ogg movie"},
    {"public.audio", "public.audiovisual-content", "", "", "audio"},
    {"public.mp3", "public.audio", "mp3", "audio/mpeg", "MP3 audio"},
    {"public.mpeg-4-audio", "public.audio", "m4a m4b m4r", "audio/mp4", "MPEG-4 audio"},
    {"public.aac-audio", "public.audio", "aac adts", "audio/aac", "AAC audio"},
    {"com.microsoft.waveform-audio", "public.audio", "wav wave bwf", "audio/x-wav audio/vnd.wave", "Waveform audio"},
    {"public.aiff-audio", "public.audio", "aiff aif", "audio/x-aiff", "AIFF audio"},
    {"public.aifc-audio", "public.audio", "aifc", "audio/x-aifc", "AIFF-C audio"},
    {"com.apple.coreaudio-format", "public.audio", "caf", "audio/x-caf", "CAF audio"},
    {"org.xiph.flac", "public.audio", "flac", "audio/flac", "FLAC audio"},
    {"org.xiph.ogg-audio", "public.audio", "ogg oga", "audio/ogg audio/x-vorbis+ogg", "Ogg audio"},
    {"org.xiph.opus", "public.audio", "opus", "audio/x-opus+ogg", "Opus audio"},
    {"public.ac3-audio", "public.audio", "ac3", "audio/ac3", "AC-3 audio"},
    {"public.midi-audio", "public.audio", "mid midi", "audio/midi", "MIDI audio"},
    {"com.microsoft.windows-media-wma", "public.audio", "wma", "audio/x-ms-wma", "Windows Media audio"},

    // Texts
    {"public.text", "public.data public.content", "", "", "text"},
    {"public.plain-text", "public.text", "txt text", "text/plain", "plain text"},
    {"public.playlist", "public.data public.content", "", "", "playlist"},
    {"public.m3u-playlist", "public.text public.playlist", "m3u m3u8", "audio/x-mpegurl application/vnd.apple.mpegurl",
     "M3U playlist"},
    {"public.pls-playlist", "public.text public.playlist", "pls", "audio/x-scpls", "PLS playlist"},
    {"public.html", "public.text", "html htm", "text/html application/xhtml+xml", "web page"},
    {"public.xml", "public.text", "xml", "application/xml text/xml", "XML text"},
    {"public.json", "public.text", "json", "application/json", "JSON text"},
    {"public.rtf", "public.text", "rtf", "application/rtf text/rtf", "rich text"},
    {"public.comma-separated-values-text", "public.text", "csv", "text/csv", "table"},
    {"com.apple.property-list", "public.data", "plist", "", "property list"},
    {"com.adobe.pdf", "public.data public.content", "pdf", "application/pdf", "PDF document"},
    {"public.zip-archive", "public.data", "zip", "application/zip", "ZIP archive"},
};

template <typename Compare> const Type* findType(Compare&& matches) {
    const auto found = std::ranges::find_if(types, matches);
    return found == std::end(types) ? nullptr : &*found;
}

const Type* typeNamed(const QString& identifier) {
    return findType([&](const Type& type) { return identifier == QLatin1String(type.identifier); });
}

QStringList words(const char* text) {
    return QString::fromLatin1(text).split(u' ', Qt::SkipEmptyParts);
}

bool isFolderType(const QString& type) {
    return typeConformsTo(type, QStringLiteral("public.directory"));
}

} // namespace

QString typeIdentifierForExtension(const QString& extension) {
    const QString name = extension.toLower();
    const Type* type = findType([&](const Type& candidate) { return words(candidate.extensions).contains(name); });
    return type ? QString::fromLatin1(type->identifier) : QString();
}

QByteArray beginningOfFile(const QString& path) {
    constexpr qint64 enough = 16 << 10;
    QFile file(path);
    const bool isOpen = QFileInfo(path).isFile() && file.open(QIODevice::ReadOnly | QIODevice::Unbuffered);
    return isOpen ? file.read(enough) : QByteArray();
}

static QString typeByLookingAt(const QString& path) {
    const QFileInfo file(path);
    if (!file.exists()) return {};
    const QString byExtension = typeIdentifierForExtension(file.suffix());
    if (!byExtension.isEmpty() && isFolderType(byExtension) == file.isDir()) return byExtension;
    if (file.isDir()) return QStringLiteral("public.folder");
    if (!file.isFile()) return QStringLiteral("public.data"); // reading a pipe would wait

    const QString mimeType = QMimeDatabase().mimeTypeForData(beginningOfFile(path)).name();
    const Type* type = findType([&](const Type& candidate) { return words(candidate.mimeTypes).contains(mimeType); });
    return QString::fromLatin1(type ? type->identifier : "public.data");
}

QString typeIdentifierOfFile(const QString& path) {
    const auto type = lookAtFile(path, briefPatience, [path] { return typeByLookingAt(path); });
    return type.value_or(typeIdentifierForExtension(QFileInfo(path).suffix()));
}

bool typeConformsTo(const QString& type, const QString& ancestor) {
    if (type == ancestor) return !type.isEmpty();
    const Type* known = typeNamed(type);
    return known && std::ranges::any_of(words(known->parents),
                                        [&](const QString& parent) { return typeConformsTo(parent, ancestor); });
}

QStringList extensionsOfType(const QString& type) {
    QStringList extensions;
    for (const Type& candidate : types)
        if (*candidate.extensions && typeConformsTo(QString::fromLatin1(candidate.identifier), type))
            extensions += words(candidate.extensions);
    return extensions;
}

QString typeDescription(const QString& type) {
    const Type* known = typeNamed(type);
    return known ? QString::fromLatin1(known->description) : QString();
}

} // namespace vela
