#pragma once

#include "platform/frames/MediaTime.h"
#include "platform/object/Property.h"

#include <QMap>

namespace vela {

enum class HYDimensionKey { width, height, name, editable, separator };
using VideoDimension = QMap<HYDimensionKey, QVariant>;

// The sizes and frame rates that a new document offers. Main thread.
class HYVideoDimensionViewModel : public Object {
public:
    // The presets are dictionaries with the keys of HYDimensionKey; a frame rate is how long a picture lasts, and each
    // has its text.
    HYVideoDimensionViewModel(const QVariantList& presets, const QList<MediaTime>& frameRates,
                              const QStringList& frameRateTexts);

    Property<QVariantList> videoDimensionsArray{this, "videoDimensionsArray"}; // as they came
    Property<QStringList> frameRateStrings{this, "frameRateStrings"};
    const QList<VideoDimension>& videoDimensions() const { return dimensions_; }
    const QList<MediaTime>& frameRates() const { return frameRates_; }

    std::optional<VideoDimension> videoDimensionFor(int height, int width) const; // only tests call it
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
