#include "platform/media/PictureConverter.h"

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

} // namespace

PixelBufferRef PictureConverter::convert(const AVFrame& frame) {
    if (frame.width <= 0 || frame.height <= 0) return nullptr;
    auto buffer = PixelBuffer::create(size_.isEmpty() ? QSize(frame.width, frame.height) : size_, format_);
    if (!buffer) return nullptr;
    if (format_ == PixelFormat::BGRA && HdrToning::isFor(frame)) {
        buffer->attachments.opaque = true;
        return toning_.convert(frame, *buffer) ? buffer : nullptr;
    }
    const Scaler::Side from{{frame.width, frame.height}, frame.format, matrixOf(frame), isFullRange(frame)};
    const bool is601 = from.matrix == SWS_CS_ITU601;
    const Scaler::Side to{buffer->size(), libavPixelFormat(format_), is601 ? SWS_CS_ITU601 : SWS_CS_ITU709,
                          isRgb(format_) || format_ == PixelFormat::NV12FullRange};
    uint8_t* planes[4] = {};
    int strides[4] = {};
    for (int i = 0; i < buffer->planeCount(); ++i) {
        planes[i] = buffer->plane(i).data;
        strides[i] = buffer->plane(i).bytesPerRow;
    }
    if (!scaler_.scale(frame, from, planes, strides, to)) return nullptr;

    const AVPixFmtDescriptor* source = av_pix_fmt_desc_get(AVPixelFormat(frame.format));
    const bool hasAlpha = isRgb(format_) && source && (source->flags & AV_PIX_FMT_FLAG_ALPHA);
    buffer->attachments.opaque = !hasAlpha;
    buffer->attachments.straightAlpha = hasAlpha;
    buffer->attachments.fieldCount = frame.interlaced_frame ? 2 : 1;
    if (!isRgb(format_)) buffer->attachments.yCbCrMatrix = QString::fromLatin1(is601 ? "601" : "709");
    return buffer;
}

} // namespace vela
