#pragma once

#include "frames/MediaTime.h"
#include "object/Property.h"

#include <QMap>

namespace vela {

// Where the sizes and frame rates to choose from come from.
class VideoFormatSource {
public:
    virtual ~VideoFormatSource() = default;
    virtual QVariantList videoDimensions() const = 0; // dictionaries with the keys of HYDimensionKey
    virtual QList<MediaTime> frameRates() const = 0;  // how long a picture lasts
    virtual QString displayValueForFrameRate(const MediaTime& duration) const = 0;
};

enum class HYDimensionKey { width, height, name, editable, separator };
using VideoDimension = QMap<HYDimensionKey, QVariant>;

// The sizes and frame rates that a new document offers. Main thread.
class HYVideoDimensionViewModel : public Object {
public:
    explicit HYVideoDimensionViewModel(const VideoFormatSource& formats);

    Property<QVariantList> videoDimensionsArray{this, "videoDimensionsArray"}; // as they came
    Property<QStringList> frameRateStrings{this, "frameRateStrings"};
    const QList<VideoDimension>& videoDimensions() const { return dimensions_; }
    const QList<MediaTime>& frameRates() const { return frameRates_; }

    std::optional<VideoDimension> videoDimensionFor(int height, int width) const;
    // The first one whose proportions come nearest; the wider one of two at the same distance.
    std::optional<VideoDimension> nearestVideoDimensionFor(int height, int width) const;
    std::optional<MediaTime> frameRateCMTime(const QString& displayValue) const;

    static VideoDimension convert(const QVariantMap& dimension); // leaves out other keys
    static QVariantMap convert(const VideoDimension& dimension);

private:
    QList<VideoDimension> dimensions_;
    QList<MediaTime> frameRates_;
};

} // namespace vela
