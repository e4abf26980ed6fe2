#include "platform/capture/v4l2/V4L2Formats.h"

#include <linux/videodev2.h>

namespace vela {

namespace {

constexpr uint32_t MostEntries = 256; // some drivers answer every index

QList<uint32_t> readPixelFormats(const DriverCall& driver) {
    QList<uint32_t> list;
    for (v4l2_fmtdesc entry{.type = V4L2_BUF_TYPE_VIDEO_CAPTURE};
         entry.index < MostEntries && driver(VIDIOC_ENUM_FMT, &entry); ++entry.index)
        list += entry.pixelformat;
    return list;
}

v4l2_pix_format readCurrent(const DriverCall& driver) {
    v4l2_format format{.type = V4L2_BUF_TYPE_VIDEO_CAPTURE};
    driver(VIDIOC_G_FMT, &format);
    return format.fmt.pix;
}

bool fits(const v4l2_frmsize_stepwise& range, QSize size) {
    auto isStep = [](uint32_t value, uint32_t least, uint32_t most, uint32_t step) {
        return value >= least && value <= most && (value - least) % std::max(step, 1u) == 0;
    };
    return isStep(size.width(), range.min_width, range.max_width, range.step_width) &&
           isStep(size.height(), range.min_height, range.max_height, range.step_height);
}

QList<QSize> readSizes(const DriverCall& driver, uint32_t pixelFormat, QSize current) {
    QList<QSize> sizes;
    for (v4l2_frmsizeenum entry{.pixel_format = pixelFormat};
         entry.index < MostEntries && driver(VIDIOC_ENUM_FRAMESIZES, &entry); ++entry.index) {
        if (entry.type == V4L2_FRMSIZE_TYPE_DISCRETE) {
            sizes += QSize(int(entry.discrete.width), int(entry.discrete.height));
            continue;
        }
        for (QSize size : {current, {640, 360}, {640, 480}, {1280, 720}, {1920, 1080}, {3840, 2160}})
            if (fits(entry.stepwise, size)) sizes += size;
    }
    return sizes.isEmpty() ? QList{current} : sizes;
}

QList<FrameRateRange> readRates(const DriverCall& driver, uint32_t pixelFormat, QSize size) {
    auto time = [](v4l2_fract span) { return MediaTime(span.numerator, int32_t(span.denominator)); };
    QList<FrameRateRange> ranges;
    for (v4l2_frmivalenum entry{0, pixelFormat, uint32_t(size.width()), uint32_t(size.height())};
         entry.index < MostEntries && driver(VIDIOC_ENUM_FRAMEINTERVALS, &entry); ++entry.index) {
        const auto range = entry.type == V4L2_FRMIVAL_TYPE_DISCRETE
                               ? FrameRateRange{time(entry.discrete), time(entry.discrete)}
                               : FrameRateRange{time(entry.stepwise.min), time(entry.stepwise.max)};
        if (range.minFrameDuration.seconds() > 0 && range.maxFrameDuration.isNumeric() && !ranges.contains(range))
            ranges += range;
    }
    std::ranges::sort(ranges, {}, &FrameRateRange::minFrameDuration);
    return ranges;
}

} // namespace

uint32_t subtypeOfDriverFormat(uint32_t pixelFormat) {
    switch (pixelFormat) {
    case V4L2_PIX_FMT_YUYV:
        return CameraFormat::YUYV;
    case V4L2_PIX_FMT_UYVY:
        return CameraFormat::UYVY;
    case V4L2_PIX_FMT_NV12:
        return CameraFormat::NV12;
    case V4L2_PIX_FMT_YUV420:
        return CameraFormat::I420;
    case V4L2_PIX_FMT_MJPEG:
    case V4L2_PIX_FMT_JPEG:
        return CameraFormat::MotionJPEG;
    default:
        return imageFormatOfDriverFormat(pixelFormat) != QImage::Format_Invalid ? pixelFormat : 0;
    }
}

QImage::Format imageFormatOfDriverFormat(uint32_t pixelFormat) {
    switch (pixelFormat) {
    case V4L2_PIX_FMT_BGR24:
        return QImage::Format_BGR888;
    case V4L2_PIX_FMT_RGB24:
        return QImage::Format_RGB888;
    case V4L2_PIX_FMT_BGR32:
    case V4L2_PIX_FMT_XBGR32:
        return QImage::Format_RGB32;
    case V4L2_PIX_FMT_RGB565:
        return QImage::Format_RGB16;
    default:
        return QImage::Format_Invalid;
    }
}

uint32_t driverFormatOfSubtype(const DriverCall& driver, uint32_t subtype) {
    for (uint32_t pixelFormat : readPixelFormats(driver))
        if (subtype && subtypeOfDriverFormat(pixelFormat) == subtype) return pixelFormat;
    return 0;
}

QList<CameraFormat> readFormats(const DriverCall& driver) {
    const auto current = readCurrent(driver);
    const int fieldCount = V4L2_FIELD_HAS_BOTH(current.field) ? 2 : 1;
    QList<uint32_t> readable = readPixelFormats(driver);
    readable.removeIf([](uint32_t pixelFormat) { return !subtypeOfDriverFormat(pixelFormat); });
    const auto isRare = [](uint32_t format) { return imageFormatOfDriverFormat(format) != QImage::Format_Invalid; };
    if (!std::ranges::all_of(readable, isRare)) readable.removeIf(isRare);
    QList<CameraFormat> formats;
    for (uint32_t pixelFormat : std::as_const(readable)) {
        const uint32_t subtype = subtypeOfDriverFormat(pixelFormat);
        for (QSize size : readSizes(driver, pixelFormat, {int(current.width), int(current.height)})) {
            const CameraFormat format{size, subtype, fieldCount, readRates(driver, pixelFormat, size)};
            if (!size.isEmpty() && !formats.contains(format)) formats += format;
        }
    }
    return formats;
}

CameraFormat readActiveFormat(const DriverCall& driver, const QList<CameraFormat>& formats) {
    const auto current = readCurrent(driver);
    for (auto& format : formats)
        if (format.subtype == subtypeOfDriverFormat(current.pixelformat) &&
            format.dimensions == QSize(int(current.width), int(current.height)))
            return format;
    return formats.value(0);
}

QList<CameraInputSource> readInputSources(const DriverCall& driver) {
    QList<CameraInputSource> sources;
    for (v4l2_input input{}; input.index < MostEntries && driver(VIDIOC_ENUMINPUT, &input); ++input.index) {
        const auto* name = reinterpret_cast<const char*>(input.name);
        sources.append({QString::number(input.index), QString::fromUtf8(name, qstrnlen(name, sizeof input.name))});
    }
    return sources;
}

} // namespace vela
