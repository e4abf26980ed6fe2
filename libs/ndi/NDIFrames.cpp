#include "libs/ndi/NDIFrames.h"

#include "platform/frames/PixelConversion.h"
#include "platform/threads/Log.h"

#include <cstring>

namespace vela {

namespace {

constexpr int largestSide = 16384, mostChannels = 256, highestSampleRate = 768'000;
constexpr int floatSize = sizeof(float);

bool isWithin(int value, int most) {
    return value >= 1 && value <= most;
}

// Whether there are so many runs of that length, a stride apart.
bool holds(const QByteArray& data, int64_t runs, int64_t length, int64_t stride) {
    return stride >= length && (runs - 1) * stride + length <= data.size();
}

// An RGBX picture's fourth byte is whatever the sender left there.
void fillAlpha(uint8_t* row, int width) {
    for (int x = 0; x < width; ++x) row[4 * x + 3] = 255;
}

void copyRows(const NDIVideoFrame& frame, int rowLength, PixelBuffer& picture) {
    for (int y = 0; y < frame.height; ++y) {
        std::memcpy(picture.row(y), frame.data.constData() + qsizetype(y) * frame.lineStride, rowLength);
        if (frame.fourCC == ndiFourCC("RGBX")) fillAlpha(picture.row(y), frame.width);
    }
}

// Colours come without their alpha, and are multiplied by it where the runtime has them.
void copyMultiplied(const NDIVideoFrame& frame, PixelBuffer& picture) {
    auto* data = reinterpret_cast<uint8_t*>(const_cast<char*>(frame.data.constData()));
    const auto view = PixelBuffer::wrap(picture.size(), PixelFormat::BGRA,
                                        {{data, frame.width, frame.height, frame.lineStride}}, nullptr);
    view->attachments.straightAlpha = true;
    convertPixels(*view, picture);
}

// By which the runtime, and so each program that asks it for RGB, reads video of any size.
const QString matrix = QStringLiteral("709");

PixelBufferRef videoOf(const PixelBufferRef& picture) {
    const QString& known = picture->attachments.yCbCrMatrix;
    const bool isRight = known.isEmpty() ? picture->height() > 576 : known == matrix;
    if (picture->format() == PixelFormat::UYVY && isRight) return picture;
    return picture->derived(int(PixelFormat::UYVY), [&]() -> std::shared_ptr<PixelBuffer> { // once for all outputs
        const auto video = PixelBuffer::create(picture->size(), PixelFormat::UYVY);
        if (video) video->attachments.yCbCrMatrix = matrix;
        return video && convertPixels(*picture, *video) ? video : nullptr;
    });
}

} // namespace

std::optional<PixelFormat> CVPixelFormatGetFromNDIPixelFormat(uint32_t fourCC) {
    switch (fourCC) {
    case ndiFourCC("UYVY"):
    case ndiFourCC("UYVA"): // whose plane of alpha is left out
        return PixelFormat::UYVY;
    case ndiFourCC("BGRA"):
        return PixelFormat::BGRA;
    case ndiFourCC("BGRX"):
        return PixelFormat::BGRX;
    case ndiFourCC("RGBA"):
    case ndiFourCC("RGBX"):
        return PixelFormat::RGBA;
    default:
        return std::nullopt;
    }
}

std::optional<uint32_t> CVPixelFormatGetNDIPixelFormat(PixelFormat format) {
    for (const uint32_t fourCC : {ndiFourCC("UYVY"), ndiFourCC("BGRA"), ndiFourCC("BGRX"), ndiFourCC("RGBA")})
        if (CVPixelFormatGetFromNDIPixelFormat(fourCC) == format) return fourCC;
    return std::nullopt;
}

SampleBufferRef sampleBufferFromNDIFrame(const NDIVideoFrame& frame, std::optional<PixelBufferPool>& pool) {
    const auto format = CVPixelFormatGetFromNDIPixelFormat(frame.fourCC);
    if (!format || !isWithin(frame.width, largestSide) || !isWithin(frame.height, largestSide)) return nullptr;
    const int rowLength = 4 * (format == PixelFormat::UYVY ? (frame.width + 1) / 2 : frame.width);
    if (!holds(frame.data, frame.height, rowLength, frame.lineStride)) return nullptr;

    const QSize size(frame.width, frame.height);
    if (!pool || pool->size() != size || pool->format() != format) pool.emplace(size, *format, 4);
    const auto picture = pool->take();
    if (!picture) {
        logMessage(QStringLiteral("Error while creating pixel buffer: %1").arg(ENOMEM));
        return nullptr;
    }
    const bool hasAlpha = frame.fourCC == ndiFourCC("BGRA") || frame.fourCC == ndiFourCC("RGBA");
    picture->attachments.opaque = !hasAlpha;
    picture->attachments.straightAlpha = hasAlpha && format != PixelFormat::BGRA;
    if (format == PixelFormat::UYVY) picture->attachments.yCbCrMatrix = matrix;
    if (format == PixelFormat::BGRA)
        copyMultiplied(frame, *picture);
    else
        copyRows(frame, rowLength, *picture);
    return SampleBuffer::video(picture, {.duration = MediaTime(frame.frameRateDenominator, frame.frameRateNumerator),
                                         .presentationTime = MediaTime(frame.timecode, NDITimescale)});
}

SampleBufferRef sampleBufferFromNDIFrame(const NDIAudioFrame& frame) {
    const int64_t planeLength = int64_t(frame.sampleCount) * floatSize;
    if (!isWithin(frame.sampleRate, highestSampleRate) || !isWithin(frame.channelCount, mostChannels) ||
        planeLength <= 0 || !holds(frame.data, frame.channelCount, planeLength, frame.channelStride))
        return nullptr;
    QByteArray planes;
    planes.reserve(planeLength * frame.channelCount);
    for (qsizetype channel = 0; channel < frame.channelCount; ++channel)
        planes.append(frame.data.constData() + channel * frame.channelStride, planeLength);
    return SampleBuffer::audio(AudioStreamDescription::planarFloat(frame.sampleRate, frame.channelCount),
                               frame.sampleCount, std::move(planes), MediaTime(frame.timecode, NDITimescale));
}

// The runtime takes RGB, too, but its own way to video makes white yellowish, more so each time that a picture is
// passed on. So only what may be transparent goes as BGRA.
std::optional<NDIVideoFrame> ndiVideoFrameOf(const SampleBuffer& buffer) {
    const PixelBufferRef& given = buffer.image;
    if (!given) return std::nullopt;
    const bool hasAlpha =
        !given->attachments.opaque && (given->format() == PixelFormat::BGRA || given->format() == PixelFormat::RGBA ||
                                       given->format() == PixelFormat::ARGB);
    const PixelBufferRef image = hasAlpha ? PixelBuffer::bgra(given) : videoOf(given);
    if (!image) return std::nullopt;
    const PixelBuffer& picture = *image;
    const int width = std::max(picture.width() & ~1, 1); // the runtime wants it even
    NDIVideoFrame frame{.width = width,
                        .height = picture.height(),
                        .fourCC = *CVPixelFormatGetNDIPixelFormat(picture.format()),
                        .frameRateNumerator = buffer.duration().timescale,
                        .frameRateDenominator = int(buffer.duration().value),
                        .aspectRatio = float(width) / float(picture.height()),
                        .data = QByteArray::fromRawData(reinterpret_cast<const char*>(picture.bytes()),
                                                        qsizetype(picture.height()) * picture.bytesPerRow()),
                        .lineStride = picture.bytesPerRow(),
                        .memory = image};
    if (hasAlpha) { // receivers multiply by it themselves
        const auto straight =
            std::make_shared<QImage>(PixelBuffer::image(image).convertToFormat(QImage::Format_ARGB32));
        frame.data =
            QByteArray::fromRawData(reinterpret_cast<const char*>(straight->constBits()), straight->sizeInBytes());
        frame.lineStride = int(straight->bytesPerLine());
        frame.memory = straight;
    }
    return frame;
}

std::optional<NDIAudioFrame> ndiAudioFrameOf(const SampleBuffer& buffer) {
    const AudioStreamDescription& format = buffer.format->audio;
    const int64_t planeLength = int64_t(buffer.sampleCount) * floatSize;
    if (!format.isPcm() || !format.isFloat() || !format.isPlanar() || format.bytesPerFrame != floatSize ||
        !holds(buffer.data, format.channelsPerFrame, planeLength, planeLength))
        return std::nullopt;
    return NDIAudioFrame{.sampleRate = int(format.sampleRate),
                         .channelCount = int(format.channelsPerFrame),
                         .sampleCount = buffer.sampleCount,
                         .data = buffer.data,
                         .channelStride = int(planeLength)};
}

} // namespace vela
