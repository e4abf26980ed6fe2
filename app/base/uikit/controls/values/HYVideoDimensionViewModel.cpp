#include "app/base/uikit/controls/values/HYVideoDimensionViewModel.h"

#include "app/base/uikit/system/Reports.h"
#include "platform/data/Values.h"

#include <cmath>

namespace vela {

namespace {

const std::pair<HYDimensionKey, QString> keyNames[] = {{HYDimensionKey::width, QStringLiteral("width")},
                                                       {HYDimensionKey::height, QStringLiteral("height")},
                                                       {HYDimensionKey::name, QStringLiteral("name")},
                                                       {HYDimensionKey::editable, QStringLiteral("editable")},
                                                       {HYDimensionKey::separator, QStringLiteral("separatorFollows")}};

struct Size {
    qint64 width, height;
};
std::optional<Size> sizeOf(const VideoDimension& dimension) {
    const auto width = integerValue(dimension.value(HYDimensionKey::width));
    const auto height = integerValue(dimension.value(HYDimensionKey::height));
    return width && height ? std::optional(Size{*width, *height}) : std::nullopt;
}

} // namespace

HYVideoDimensionViewModel::HYVideoDimensionViewModel(const QVariantList& presets, const QList<MediaTime>& frameRates,
                                                     const QStringList& frameRateTexts)
    : frameRates_(frameRates) {
    const bool areDictionaries = std::all_of(presets.begin(), presets.end(),
                                             [](const QVariant& preset) { return mapValue(preset).has_value(); });
    if (areDictionaries) {
        videoDimensionsArray.storeSilently(presets);
        for (const QVariant& preset : presets) dimensions_.append(convert(preset.toMap()));
    } else {
        reportErrorWithMessage(QStringLiteral("Can't load dimension data. Missing HYMovieUtilities data."));
    }
    frameRateStrings.storeSilently(frameRateTexts);
}

VideoDimension HYVideoDimensionViewModel::convert(const QVariantMap& dimension) {
    VideoDimension result;
    for (auto& [key, name] : keyNames)
        if (dimension.contains(name)) result[key] = dimension[name];
    return result;
}

QVariantMap HYVideoDimensionViewModel::convert(const VideoDimension& dimension) {
    QVariantMap result;
    for (auto& [key, name] : keyNames)
        if (dimension.contains(key)) result[name] = dimension[key];
    return result;
}

std::optional<VideoDimension> HYVideoDimensionViewModel::videoDimensionFor(int height, int width) const {
    for (const VideoDimension& dimension : dimensions_)
        if (const auto size = sizeOf(dimension); size && size->width == width && size->height == height)
            return dimension;
    return {};
}

std::optional<VideoDimension> HYVideoDimensionViewModel::nearestVideoDimensionFor(int height, int width) const {
    if (height <= 0 || width <= 0) return {};
    const double target = double(width) / height;
    const VideoDimension* best = nullptr;
    double bestRatio = 0;
    for (const VideoDimension& dimension : dimensions_) {
        const auto size = sizeOf(dimension);
        if (!size || size->width <= 0 || size->height <= 0) continue; // has no proportions
        const double ratio = double(size->width) / double(size->height);
        const double distance = std::abs(ratio - target), bestDistance = std::abs(bestRatio - target);
        if (best && (distance > bestDistance || (distance == bestDistance && ratio <= bestRatio))) continue;
        best = &dimension;
        bestRatio = ratio;
    }
    return best ? std::optional(*best) : std::nullopt;
}

std::optional<MediaTime> HYVideoDimensionViewModel::frameRateCMTime(const QString& displayValue) const {
    const auto index = frameRateStrings().indexOf(displayValue);
    return index >= 0 && index < frameRates_.size() ? std::optional(frameRates_[index]) : std::nullopt;
}

} // namespace vela
