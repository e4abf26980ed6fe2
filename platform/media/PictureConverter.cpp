#include "platform/media/PictureConverter.h"

#include "platform/frames/PixelConversion.h"

#include <cstring>

extern "C" {
#include <libavutil/frame.h>
#include <libavutil/pixdesc.h>
#include <libswscale/swscale.h>
}

namespace vela {

namespace {

bool isRgb(PixelFormat format) {
    return format == PixelFormat::BGRA || format == PixelFormat::RGBA || format == PixelFormat::ARGB;
}

// The matrix that the picture names, or else the usual one for its size.
int matrixOf(const AVFrame& frame) {
    switch (frame.colorspace) {
    case AVCOL_SPC_BT709:
        return SWS_CS_ITU709;
    case AVCOL_SPC_BT470BG:
    case AVCOL_SPC_SMPTE170M:
        return SWS_CS_ITU601;
    case AVCOL_SPC_SMPTE240M:
        return SWS_CS_SMPTE240M;
    case AVCOL_SPC_BT2020_NCL:
    case AVCOL_SPC_BT2020_CL:
        return SWS_CS_BT2020;
    default:
        return frame.height <= 576 ? SWS_CS_ITU601 : SWS_CS_ITU709;
    }
}

bool isFullRange(const AVFrame& frame) {
    return frame.color_range == AVCOL_RANGE_JPEG || frame.format == AV_PIX_FMT_YUVJ420P ||
           frame.format == AV_PIX_FMT_YUVJ422P || frame.format == AV_PIX_FMT_YUVJ444P;
}

std::shared_ptr<PixelBuffer> copyOfVideo(const AVFrame& frame) {
    auto buffer = PixelBuffer::create({frame.width, frame.height}, PixelFormat::NV12);
    if (!buffer) return nullptr;
    for (int y = 0; y < frame.height; ++y)
        std::memcpy(buffer->row(y), frame.data[0] + ptrdiff_t(y) * frame.linesize[0], size_t(frame.width));
    const auto& colors = buffer->plane(1);
    for (int y = 0; y < colors.height; ++y)
        interleaveColors(frame.data[1] + ptrdiff_t(y) * frame.linesize[1],
                         frame.data[2] + ptrdiff_t(y) * frame.linesize[2],
                         colors.data + size_t(y) * size_t(colors.bytesPerRow), size_t(colors.width));
    buffer->attachments.opaque = true;
    buffer->attachments.fieldCount = frame.interlaced_frame ? 2 : 1;
    return buffer;
}

} // namespace

bool PictureConverter::staysVideo(const AVFrame& frame) const {
    const bool isUsual = matrixOf(frame) == (frame.height <= 576 ? SWS_CS_ITU601 : SWS_CS_ITU709);
    return frame.format == AV_PIX_FMT_YUV420P && isUsual && !isFullRange(frame) && !HdrToning::isFor(frame) &&
           (size_.isEmpty() || size_ == QSize(frame.width, frame.height));
}

std::shared_ptr<PixelBuffer> PictureConverter::convert(const AVFrame& frame) {
    if (frame.width <= 0 || frame.height <= 0) return nullptr;
    if (!format_ && staysVideo(frame)) return copyOfVideo(frame);
    const PixelFormat format = format_.value_or(PixelFormat::BGRA);
    auto buffer = PixelBuffer::create(size_.isEmpty() ? QSize(frame.width, frame.height) : size_, format);
    if (!buffer) return nullptr;
    if (format == PixelFormat::BGRA && HdrToning::isFor(frame)) {
        buffer->attachments.opaque = true;
        return toning_.convert(frame, *buffer) ? buffer : nullptr;
    }
    const Scaler::Side from{{frame.width, frame.height}, frame.format, matrixOf(frame), isFullRange(frame)};
    const bool is601 = from.matrix == SWS_CS_ITU601;
    const Scaler::Side to{buffer->size(), libavPixelFormat(format), is601 ? SWS_CS_ITU601 : SWS_CS_ITU709,
                          isRgb(format) || format == PixelFormat::NV12FullRange};
    uint8_t* planes[4] = {};
    int strides[4] = {};
    for (int i = 0; i < buffer->planeCount(); ++i) {
        planes[i] = buffer->plane(i).data;
        strides[i] = buffer->plane(i).bytesPerRow;
    }
    if (!scaler_.scale(frame, from, planes, strides, to)) return nullptr;

    const AVPixFmtDescriptor* source = av_pix_fmt_desc_get(AVPixelFormat(frame.format));
    const bool hasAlpha = isRgb(format) && source && (source->flags & AV_PIX_FMT_FLAG_ALPHA);
    buffer->attachments.opaque = !hasAlpha;
    buffer->attachments.straightAlpha = hasAlpha;
    buffer->attachments.fieldCount = frame.interlaced_frame ? 2 : 1;
    if (!isRgb(format)) buffer->attachments.yCbCrMatrix = QString::fromLatin1(is601 ? "601" : "709");
    return buffer;
}

} // namespace vela
