#include "platform/graphics/Canvas.h"

#include <QProcess>
#include <cmath>
#include <gtest/gtest.h>
#include <numbers>

namespace vela {
namespace {

// Rings that get closer outwards, until they are as close as the pixels allow at the left and right edges.
QImage zonePlate(QSize size) {
    QImage plate(size, QImage::Format_ARGB32_Premultiplied);
    for (int y = 0; y < size.height(); ++y) {
        auto* row = reinterpret_cast<QRgb*>(plate.scanLine(y));
        for (int x = 0; x < size.width(); ++x) {
            const double dx = x + 0.5 - size.width() / 2., dy = y + 0.5 - size.height() / 2.;
            const int grey = int(128.5 + 100 * std::cos(std::numbers::pi * (dx * dx + dy * dy) / size.width()));
            row[x] = qRgb(grey, grey, grey);
        }
    }
    return plate;
}

QImage scaledByUs(const QImage& picture, QSize size) {
    Canvas canvas(size);
    canvas.drawImage(Image(picture), QRectF({}, size));
    return PixelBuffer::image(canvas.finish());
}

QImage scaledByFFmpeg(const QImage& picture, QSize size) {
    QProcess ffmpeg;
    const QString arguments = QStringLiteral("-v error -f rawvideo -pix_fmt bgra -s %1x%2 -i - "
                                             "-vf scale=%3:%4:flags=bicubic -f rawvideo -pix_fmt bgra -");
    ffmpeg.start("ffmpeg",
                 arguments.arg(picture.width()).arg(picture.height()).arg(size.width()).arg(size.height()).split(' '));
    ffmpeg.write(reinterpret_cast<const char*>(picture.constBits()), picture.sizeInBytes());
    ffmpeg.closeWriteChannel();
    ffmpeg.waitForFinished(120'000);
    const QByteArray bytes = ffmpeg.readAllStandardOutput();
    if (bytes.size() != 4 * size.width() * size.height()) return {};
    return QImage(reinterpret_cast<const uchar*>(bytes.data()), size.width(), size.height(), QImage::Format_RGB32)
        .copy();
}

// How far the picture is from plain grey, where the rings were between so many times as close as it can show.
double contrast(const QImage& scaled, double scale, double from, double to) {
    double sum = 0, count = 0;
    for (int y = 0; y < scaled.height(); ++y)
        for (int x = 0; x < scaled.width(); ++x) {
            const double distance = std::max(std::abs(x - scaled.width() / 2.), std::abs(y - scaled.height() / 2.));
            const double closeness = distance / (scaled.width() / 2.) / scale;
            if (closeness < from || closeness >= to) continue;
            sum += std::pow(qGreen(scaled.pixel(x, y)) - 128, 2);
            ++count;
        }
    return std::sqrt(sum / count);
}

TEST(Reducer, AliasesLittleMoreThanFFmpegAndKeepsAsMuchDetail) {
    const std::pair<QSize, QSize> cases[] = {
        {{1920, 1080}, {1280, 720}}, {{1920, 1080}, {960, 540}}, {{3840, 2160}, {608, 342}}};
    for (const auto& [from, to] : cases) {
        const QImage plate = zonePlate(from), ours = scaledByUs(plate, to), theirs = scaledByFFmpeg(plate, to);
        ASSERT_FALSE(theirs.isNull());
        const double scale = double(to.width()) / from.width();
        const double aliasing = contrast(ours, scale, 1, 1e9) / contrast(theirs, scale, 1, 1e9);
        RecordProperty("aliasing" + std::to_string(to.width()), std::to_string(aliasing));
        EXPECT_LT(aliasing, 1.5) << to.width();
        EXPECT_GT(contrast(ours, scale, 0.3, 0.7) / contrast(theirs, scale, 0.3, 0.7), 0.9) << to.width();
    }
}

TEST(Reducer, KeepsPlainColoursUpToTheEdgesAndNoColourExceedsItsAlpha) {
    QImage plain(403, 301, QImage::Format_ARGB32_Premultiplied), stripes = plain.copy();
    plain.fill(0xfffe8001);
    for (int y = 0; y < stripes.height(); ++y)
        for (int x = 0; x < stripes.width(); ++x)
            reinterpret_cast<QRgb*>(stripes.scanLine(y))[x] = std::array{0u, 0xffffffffu, 0xff000000u}[x / 9 % 3];
    for (const QSize size : {QSize(390, 290), QSize(300, 700), QSize(51, 38), QSize(7, 1)}) {
        const QImage ofPlain = scaledByUs(plain, size), ofStripes = scaledByUs(stripes, size);
        for (int y = 0; y < size.height(); ++y)
            for (int x = 0; x < size.width(); ++x) {
                ASSERT_EQ(ofPlain.pixel(x, y), 0xfffe8001) << size.width() << ": " << x << ", " << y;
                const QRgb pixel = reinterpret_cast<const QRgb*>(ofStripes.constScanLine(y))[x];
                ASSERT_LE(qGreen(pixel), qAlpha(pixel));
            }
    }
}

} // namespace
} // namespace vela
