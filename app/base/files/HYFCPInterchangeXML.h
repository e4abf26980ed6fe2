#pragma once

#include <QDomDocument>
#include <QVariant>

namespace vela {

// Describes a film as a clip in the interchange format of an editor, so that it can be imported there with name,
// length, rate, time code and place. Fills a template of the application; what goes wrong is logged.
// Only tests call this.
class HYFCPInterchangeXML {
public:
    HYFCPInterchangeXML();

    // The film's name with the extension "xml", in that folder.
    static QString fileNameForMovieFile(const QString& name, const QString& folder);
    static QString clipUUIDForMovieFile(const QString& name);

    // An invalid value empties the element.
    void setMovieName(const QVariant& name) { setValue(name, QStringLiteral("/xmeml/clip/name")); }
    void setMovieURL(const QVariant& url) { setValue(url, QStringLiteral("/xmeml/clip/file/pathurl")); }
    void setMovieDuration(qint64 frames) { setValue(frames, QStringLiteral("/xmeml/clip/duration")); }
    void setMovieTimebase(qint64 framesPerSecond) {
        setValue(framesPerSecond, QStringLiteral("/xmeml/clip/rate/timebase"));
    }
    void setMovieTimecode(const QVariant& text) { setValue(text, QStringLiteral("/xmeml/clip/file/timecode/string")); }
    void setMovieUUID(const QVariant& identifier) { setValue(identifier, QStringLiteral("/xmeml/clip/uuid")); }
    // The path names elements from the root down; exactly one must be there.
    void setValue(const QVariant& value, const QString& nodePath);

    bool writeToFile(const QString& path) const;

private:
    QDomDocument xmlDocument_;
};

} // namespace vela
