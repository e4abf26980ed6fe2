#include "media/PictureConverter.h"

#include <algorithm>
#include <thread>

extern "C" {
#include <libavutil/frame.h>
#include <libavutil/opt.h>
#include <libavutil/pixdesc.h>
#include <libswscale/swscale.h>
}

namespace vela {

namespace {

AVPixelFormat libavFormat(PixelFormat format) {
    switch (format) {
    case PixelFormat::BGRA:
        return AV_PIX_FMT_BGRA;
    case PixelFormat::RGBA:
        return AV_PIX_FMT_RGBA;
    case PixelFormat::ARGB:
        return AV_PIX_FMT_ARGB;
    case PixelFormat::UYVY:
        return AV_PIX_FMT_UYVY422;
    case PixelFormat::NV12:
    case PixelFormat::NV12FullRange:
        return AV_PIX_FMT_NV12;
    }
    return AV_PIX_FMT_NONE;
}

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

// Refers to the buffer's memory, which must outlive it.
void pointAt(AVFrame& frame, PixelBuffer& buffer) {
    frame.width = buffer.width(), frame.height = buffer.height();
    frame.format = libavFormat(buffer.format());
    for (int i = 0; i < buffer.planeCount(); ++i) {
        frame.data[i] = buffer.plane(i).data;
        frame.linesize[i] = buffer.plane(i).bytesPerRow;
    }
    // The scaler takes no frame without a counted buffer, but never frees this one's memory.
    frame.buf[0] = av_buffer_create(
        frame.data[0], 1, [](void*, uint8_t*) {}, nullptr, 0);
}

} // namespace

bool PictureConverter::prepare(const Kind& kind) {
    if (kind_ == kind) return true;
    kind_.reset();
    scaler_.reset(sws_alloc_context());
    if (!scaler_) return false;
    SwsContext* scaler = scaler_.get();
    const bool scales = kind.size != QSize(kind.width, kind.height);
    av_opt_set_int(scaler, "srcw", kind.width, 0);
    av_opt_set_int(scaler, "srch", kind.height, 0);
    av_opt_set_int(scaler, "src_format", kind.format, 0);
    av_opt_set_int(scaler, "dstw", kind.size.width(), 0);
    av_opt_set_int(scaler, "dsth", kind.size.height(), 0);
    av_opt_set_int(scaler, "dst_format", libavFormat(format_), 0);
    av_opt_set_int(scaler, "sws_flags", scales ? SWS_BICUBIC : SWS_BILINEAR, 0);
    av_opt_set_int(scaler, "threads", std::clamp(int(std::thread::hardware_concurrency()) / 2, 1, 4), 0);
    if (sws_init_context(scaler, nullptr, nullptr) < 0) return false;
    const int* matrix = sws_getCoefficients(kind.matrix);
    const bool toFullRange = isRgb(format_) || format_ == PixelFormat::NV12FullRange;
    sws_setColorspaceDetails(scaler, matrix, kind.isFullRange, matrix, toFullRange, 0, 1 << 16, 1 << 16);
    kind_ = kind;
    return true;
}

PixelBufferRef PictureConverter::convert(const AVFrame& frame) {
    const QSize size = size_.isEmpty() ? QSize(frame.width, frame.height) : size_;
    const Kind kind{frame.width, frame.height, frame.format, matrixOf(frame), isFullRange(frame), size};
    if (frame.width <= 0 || frame.height <= 0 || !prepare(kind)) return nullptr;
    auto buffer = PixelBuffer::create(size, format_);
    if (!buffer) return nullptr;
    if (!target_) target_.reset(av_frame_alloc());
    pointAt(*target_, *buffer);
    const int status = sws_scale_frame(scaler_.get(), target_.get(), &frame);
    av_frame_unref(target_.get());
    if (status < 0) return nullptr;

    const AVPixFmtDescriptor* source = av_pix_fmt_desc_get(AVPixelFormat(frame.format));
    const bool hasAlpha = isRgb(format_) && source && (source->flags & AV_PIX_FMT_FLAG_ALPHA);
    buffer->attachments.opaque = !hasAlpha;
    buffer->attachments.straightAlpha = hasAlpha;
    buffer->attachments.fieldCount = frame.interlaced_frame ? 2 : 1;
    if (!isRgb(format_))
        buffer->attachments.yCbCrMatrix = QString::fromLatin1(kind.matrix == SWS_CS_ITU601 ? "601" : "709");
    return buffer;
}

} // namespace vela
