// How HYMovieUtilities writes values for the user.
#include "app/base/files/HYMovieUtilities.h"
#include "platform/ui/Formatter.h"

#include <QDateTime>
#include <QLocale>
#include <cmath>

namespace vela {

namespace {

const QString times = QStringLiteral("\u00a0×\u00a0"); // never parted by a line break

// At most so many digits behind the point, thousands apart.
QString number(double value, int digits) {
    const QString pattern = QStringLiteral("#,##0") + (digits > 0 ? u'.' + QString(digits, u'#') : QString());
    return NumberFormatter(pattern).stringForValue(value);
}

// Small units are whole, larger ones have a digit or two.
QString amount(int64_t bytes, double step) {
    static const char* units[] = {"KB", "MB", "GB", "TB", "PB", "EB"};
    if (bytes == 0) return QStringLiteral("Zero KB");
    const double size = std::abs(double(bytes));
    if (size < step) return QStringLiteral("%1 %2").arg(number(double(bytes), 0), bytes == 1 ? "byte" : "bytes");
    double value = size / step;
    int unit = 0;
    auto digits = [&] { return std::min(unit, 2); };
    auto rounded = [&] { return std::round(value * std::pow(10, digits())) / std::pow(10, digits()); };
    for (; rounded() >= step && unit < 5; ++unit) value /= step;
    return QStringLiteral("%1 %2").arg(number(bytes < 0 ? -value : value, digits()), QString::fromLatin1(units[unit]));
}

} // namespace

QString HYMovieUtilities::displayValueForSize(const QSizeF& size) const {
    return QString::number(size.width(), 'f', 0) + times + QString::number(size.height(), 'f', 0);
}

QString HYMovieUtilities::displayValueForVideoDimensions(const QSize& size) const {
    return QString::number(size.width()) + times + QString::number(size.height());
}

QString HYMovieUtilities::displayValueForAspectRatio(double ratio) const {
    static const std::pair<double, const char*> names[] = {
        {1, "1:1"},          {5 / 4., "5:4"}, {4 / 5., "4:5"},   {4 / 3., "4:3"},   {3 / 4., "3:4"},
        {3 / 2., "3:2"},     {2 / 3., "2:3"}, {16 / 9., "16:9"}, {9 / 16., "9:16"}, {16 / 10., "16:10"},
        {10 / 16., "10:16"}, {2, "2:1"},      {1 / 2., "1:2"},   {2.35, "2.35:1"}};
    for (auto [value, name] : names) {
        if (std::abs(value - ratio) < 0.005) return QString::fromLatin1(name);
    }
    return {};
}

QString HYMovieUtilities::displayValueForPixelAspectRatio(const QSize& ratio) const {
    static const std::pair<QSize, const char*> names[] = {{{1, 1}, "1:1 (Square)"},
                                                          {{59, 54}, "59:54 (PAL)"},
                                                          {{118, 81}, "118:81 (PAL Widescreen)"},
                                                          {{10, 11}, "10:11 (NTSC)"},
                                                          {{40, 33}, "40:33 (NTSC Widescreen)"}};
    for (auto& [value, name] : names) {
        if (value == ratio) return QString::fromLatin1(name);
    }
    return QStringLiteral("%1:%2").arg(ratio.width()).arg(ratio.height());
}

QString HYMovieUtilities::displayValueForDuration(const MediaTime& duration) const {
    constexpr int day = 24 * 60 * 60;
    const double seconds = duration.isNumeric() ? duration.seconds() : 0;
    const int rest = int(std::fmod(std::fmod(std::floor(seconds), day) + day, day));
    return QTime(0, 0).addSecs(rest).toString(QStringLiteral("HH:mm:ss"));
}

QString HYMovieUtilities::displayValueForEstimatedDuration(const MediaTime& duration) const {
    const double whole = duration.isNumeric() ? std::trunc(duration.seconds() / 60) : 0;
    const qint64 minutes = qint64(whole);
    if (minutes >= 61) return QStringLiteral("~ %1h %2m").arg(minutes / 60).arg(minutes % 60);
    return minutes > 0 ? QStringLiteral("~ %1 minutes").arg(minutes) : QStringLiteral("< 1 minute");
}

QString HYMovieUtilities::displayValueForTimeInterval(double seconds) const {
    return displayValueForDuration(std::isfinite(seconds) ? MediaTime(int64_t(seconds * 1000), 1000)
                                                          : MediaTime::invalid());
}

QString HYMovieUtilities::displayValueForFrameRate(const MediaTime& duration) const {
    if (!duration.isValid()) return QStringLiteral("Invalid");
    if (duration.flags & MediaTime::PositiveInfinity) return QStringLiteral("+∞");
    if (duration.flags & MediaTime::NegativeInfinity) return QStringLiteral("-∞");
    return number(1 / duration.seconds(), 3);
}

QString HYMovieUtilities::displayValueForAudioSampleRate(double rate) const {
    return number(rate, 3);
}

QString HYMovieUtilities::displayValueForFileSize(int64_t bytes) const {
    return amount(bytes, 1000);
}

QString HYMovieUtilities::displayValueForMemorySize(int64_t bytes) const {
    return amount(bytes, 1024);
}

QString HYMovieUtilities::displayValueForBitrate(int64_t bitsPerSecond) const {
    static const char* units[] = {"bit/s", "Kbit/s", "Mbit/s", "Gbit/s"};
    float value = float(bitsPerSecond);
    int unit = 0;
    if (bitsPerSecond > 1000) {
        do {
            value /= 1000;
            ++unit;
        } while (value > 1000 && unit < 3);
    }
    return QStringLiteral("%1 %2").arg(number(double(value), 2), QString::fromLatin1(units[unit]));
}

QString HYMovieUtilities::displayValueForFormatDescription(const FormatDescription& format) const {
    return format.extensions.value(QStringLiteral("FormatName")).toString();
}

QString HYMovieUtilities::displayValueForAVCaptureDeviceFormat(const FormatDescription& format) const {
    const QString name = displayValueForFormatDescription(format);
    if (format.mediaType == MediaType::Video) {
        const QString size = displayValueForSize(format.dimensions);
        return name.isEmpty() ? size : QStringLiteral("%1 – %2").arg(size, name);
    }
    if (format.mediaType == MediaType::Audio) {
        return QStringLiteral("%1 %2 %3-bit")
            .arg(displayValueForAudioSampleRate(format.audio.sampleRate),
                 displayValueForAudioCodec(format.audio.formatId))
            .arg(format.audio.bitsPerChannel);
    }
    return name.isEmpty() ? QStringLiteral("Unknown Format Name") : name;
}

QString HYMovieUtilities::displayValueForAVFrameRateRange(const MediaTime& minFrameDuration,
                                                          const MediaTime& maxFrameDuration) const {
    const QString highest = displayValueForFrameRate(minFrameDuration);
    if (minFrameDuration == maxFrameDuration) return highest;
    return QStringLiteral("%1 - %2").arg(displayValueForFrameRate(maxFrameDuration), highest);
}

} // namespace vela
