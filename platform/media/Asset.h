#pragma once

#include "platform/frames/SampleBuffer.h"
#include "platform/object/Result.h"

#include <QImage>
#include <QTransform>

namespace vela {

// What the file says of one of its tracks.
struct AssetTrack {
    int index = 0; // in the file
    MediaType mediaType = MediaType::Video;
    TimeRange timeRange;
    QSize naturalSize;           // video: square pixels, before the transform
    double nominalFrameRate = 0; // video; 0 when the file does not tell
    QTransform preferredTransform;
    std::shared_ptr<const FormatDescription> format;
    bool isDecodable = false;
    MediaTime zeroStamp = MediaTime::zero(); // what the samples that lie at the file's beginning are stamped with

    // Video: 3 upright, 1 to be turned a quarter clockwise, 2 a quarter counter-clockwise, 4 a half; else 99.
    int orientation() const;
    QSize uprightSize() const; // video: square pixels, as the picture is seen
};

// A media file as it was when opened: its tracks in file order, duration and descriptive metadata. Never changes, so
// that any thread may use it. Files open local data only, whatever they refer to.
class Asset {
public:
    // Reads the head of the file; takes some milliseconds. An error for files without tracks of sound or pictures.
    static Result<std::shared_ptr<const Asset>> open(const QString& path);

    const QString& path() const { return path_; }
    const std::vector<AssetTrack>& tracks() const { return tracks_; }
    // The first of that type; null without one.
    const AssetTrack* firstTrack(MediaType type) const;
    // Indefinite when the file does not tell.
    const MediaTime& duration() const { return duration_; }

    // Empty where the file has none.
    QString title() const { return metadata("title"); }
    QString artist() const { return metadata("artist"); }
    QString albumName() const { return metadata("album"); }
    int year() const; // 0 without one
    // By the name that the file's own key maps to: "title", "comment", "date", …
    QString metadata(const QString& name) const { return metadata_.value(name).toString(); }
    // Decoded on each call; null without one.
    QImage artwork() const;

private:
    QString path_;
    std::vector<AssetTrack> tracks_;
    MediaTime duration_;
    QVariantMap metadata_;
    QByteArray artwork_;
};

using AssetRef = std::shared_ptr<const Asset>;

inline const QString MediaErrorDomain = QStringLiteral("AVFoundationErrorDomain");

} // namespace vela
