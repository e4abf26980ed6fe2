#include "app/base/files/HYMovieUtilities.h"

#include "app/base/uikit/system/VideoRegion.h"
#include "libs/foundation/Strings.h"
#include "platform/data/Bundle.h"
#include "platform/data/PropertyList.h"
#include "platform/data/UserDefaults.h"
#include "platform/media/Codecs.h"
#include "platform/threads/Log.h"

#include <QStandardPaths>
#include <algorithm>
#include <cmath>
#include <limits>

namespace vela {

namespace {

constexpr uint32_t passthrough = fourCharCode("nhyp");

QVariantList readDimensions() {
    const QString path = Bundle::main().resource(QStringLiteral("MovieDimensionPresets"), QStringLiteral("plist"));
    if (path.isEmpty()) return {};
    auto presets = readPropertyListFile(path);
    return presets ? presets->root.toList() : QVariantList();
}

std::vector<uint32_t> findVideoCodecs() {
    const auto& installed = installedVideoEncoders();
    std::vector<uint32_t> codecs;
    for (uint32_t codec : {fourCharCode("ap4h"), fourCharCode("apch"), fourCharCode("apcn"), fourCharCode("apcs"),
                           fourCharCode("avc1"), fourCharCode("hvc1"), fourCharCode("muxa"), fourCharCode("mp4v")}) {
        if (std::find(installed.begin(), installed.end(), codec) != installed.end())
            codecs.push_back(codec);
        else
            velaLog(LogMovies, 1,
                    QStringLiteral("Warning: No Video Encoder for '%1' found.").arg(NM_stringWithFourCharCode(codec)));
    }
    return codecs;
}

QUrl findRecordLocation() {
    const QUrl stored(UserDefaults::standard().stringValue(QStringLiteral("com.nemba.marbeck.RecordLocation")));
    return stored.isEmpty() ? HYMovieUtilities::defaultRecordLocation() : stored;
}

// How far a format is from what is wanted.
struct Distance {
    double aspect, width, height;
};

bool isBetter(const Distance& format, const Distance& best) {
    constexpr double sameAspect = 0.01, muchCloser = 200;
    if (format.aspect <= best.aspect - sameAspect) return true;
    const bool isAsGood = format.aspect < best.aspect + sameAspect;
    if (!isAsGood) {
        return format.aspect >= best.aspect + sameAspect &&
               (format.width < best.width - muchCloser || format.height < best.height - muchCloser);
    }
    if (format.width == best.width && format.height == best.height) return false;
    if (format.width == 0 && (best.width != 0 || format.height <= best.height)) return true;
    if (format.width < best.width && best.height != 0) return true;
    if (format.height == 0 && best.width != 0) return true;
    return format.width < best.width && format.height < best.height;
}

} // namespace

const HYMovieUtilities& HYMovieUtilities::sharedUtilities() {
    static const HYMovieUtilities utilities;
    return utilities;
}

QUrl HYMovieUtilities::defaultRecordLocation() {
    const QString folder = QStandardPaths::writableLocation(QStandardPaths::MoviesLocation);
    return QUrl::fromLocalFile(folder.isEmpty() ? QStringLiteral("/home") : folder);
}

HYMovieUtilities::HYMovieUtilities()
    : videoDimensions(readDimensions()),
      frameRates{{1, 15}, {1001, 24000}, {1, 24}, {1, 25},       {1001, 30000},
                 {1, 30}, {1, 48},       {1, 50}, {1001, 60000}, {1, 60}},
      defaultFrameRate(regionDefaultVideoFrameRate(QLocale())),
      videoCodecs(findVideoCodecs()),
      pixelAspectRatios{{1, 1}, {16, 9}, {4, 3}, {3, 2}, {59, 54}, {118, 81}, {10, 11}, {40, 33}},
      recordLocation(findRecordLocation()),
      videoCodecTranslation{{fourCharCode("ap4h"), QStringLiteral("Apple ProRes 4444")},
                            {fourCharCode("apch"), QStringLiteral("Apple ProRes 422 HQ")},
                            {fourCharCode("apcn"), QStringLiteral("Apple ProRes 422")},
                            {fourCharCode("apcs"), QStringLiteral("Apple ProRes 422 LT")},
                            {fourCharCode("avc1"), QStringLiteral("H.264")},
                            {fourCharCode("hvc1"), QStringLiteral("HEVC (H.265)")},
                            {fourCharCode("muxa"), QStringLiteral("HEVC (H.265) With Alpha")},
                            {fourCharCode("jpeg"), QStringLiteral("JPEG")},
                            {fourCharCode("2vuy"), QStringLiteral("Uncompressed YUV")},
                            {uint32_t(PixelFormat::ARGB), QStringLiteral("Uncompressed RGBA")},
                            {passthrough, QStringLiteral("Passthrough")}},
      audioCodecTranslation{
          {fourCharCode("nhyn"), QStringLiteral("None")}, {fourCharCode("lpcm"), QStringLiteral("Linear PCM")},
          {fourCharCode("aac "), QStringLiteral("AAC")},  {fourCharCode("aach"), QStringLiteral("AAC")},
          {fourCharCode("aacl"), QStringLiteral("AAC")},  {fourCharCode("aace"), QStringLiteral("AAC")},
          {fourCharCode("aacf"), QStringLiteral("AAC")},  {fourCharCode("aacg"), QStringLiteral("AAC")},
          {fourCharCode("aacp"), QStringLiteral("AAC")},  {fourCharCode("aacs"), QStringLiteral("AAC")},
          {passthrough, QStringLiteral("Passthrough")},   {fourCharCode("alac"), QStringLiteral("Apple Loss Less")}} {}

bool HYMovieUtilities::validateFrameRate(const MediaTime& duration) const {
    return duration.isValid() && duration.value > 0 && duration.timescale > 0;
}

double HYMovieUtilities::roundUpBandwidth(double bitsPerSecond) const {
    return bitsPerSecond > 1 ? std::ceil(bitsPerSecond / 100'000) * 100'000 : 1;
}

uint32_t HYMovieUtilities::audioCodecTypeForDisplayName(const QString& name) const {
    const uint32_t plain = fourCharCode("aac ");
    return name == audioCodecTranslation.value(plain) ? plain : audioCodecTranslation.key(name);
}

int HYMovieUtilities::bestVideoFormatMatchForVideoSize(const QSizeF& size,
                                                       const std::vector<FormatDescription>& formats) {
    if (!(size.width() > 0) || !(size.height() > 0)) return -1;
    constexpr double farthest = std::numeric_limits<double>::max();
    Distance best{farthest, farthest, farthest};
    int match = 0;
    for (size_t i = 0; i < formats.size(); ++i) {
        const QSizeF format = formats[i].dimensions;
        if (format == size) return int(i);
        const Distance distance{std::abs(format.width() / format.height() - size.width() / size.height()),
                                std::abs(size.width() - format.width()), std::abs(size.height() - format.height())};
        if (!isBetter(distance, best)) continue;
        best = distance;
        match = int(i);
    }
    return match;
}

} // namespace vela
