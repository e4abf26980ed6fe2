#include "media/Scaler.h"

#include <algorithm>
#include <thread>

extern "C" {
#include <libavutil/frame.h>
#include <libavutil/opt.h>
#include <libswscale/swscale.h>
}

namespace vela {

int libavPixelFormat(PixelFormat format) {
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

bool Scaler::prepare(const Side& from, const Side& to) {
    if (sides_ == std::pair(from, to)) return true;
    sides_.reset();
    context_.reset(sws_alloc_context());
    if (!target_) target_.reset(av_frame_alloc());
    SwsContext* context = context_.get();
    if (!context || !target_) return false;
    av_opt_set_int(context, "srcw", from.size.width(), 0);
    av_opt_set_int(context, "srch", from.size.height(), 0);
    av_opt_set_int(context, "src_format", from.format, 0);
    av_opt_set_int(context, "dstw", to.size.width(), 0);
    av_opt_set_int(context, "dsth", to.size.height(), 0);
    av_opt_set_int(context, "dst_format", to.format, 0);
    av_opt_set_int(context, "sws_flags", from.size == to.size ? SWS_BILINEAR : SWS_BICUBIC, 0);
    av_opt_set_int(context, "threads", std::clamp(int(std::thread::hardware_concurrency()) / 2, 1, 4), 0);
    if (sws_init_context(context, nullptr, nullptr) < 0) return false;
    sws_setColorspaceDetails(context, sws_getCoefficients(from.matrix), from.isFullRange,
                             sws_getCoefficients(to.matrix), to.isFullRange, 0, 1 << 16, 1 << 16);
    sides_ = {from, to};
    return true;
}

bool Scaler::scale(const AVFrame& from, const Side& fromSide, uint8_t* const* planes, const int* strides,
                   const Side& toSide) {
    if (!prepare(fromSide, toSide)) return false;
    AVFrame* to = target_.get();
    to->width = toSide.size.width(), to->height = toSide.size.height(), to->format = toSide.format;
    std::copy_n(planes, 4, to->data);
    std::copy_n(strides, 4, to->linesize);
    // The scaler takes no frame without a counted buffer; this one owns nothing.
    to->buf[0] = av_buffer_create(
        planes[0], 1, [](void*, uint8_t*) {}, nullptr, 0);
    const int status = to->buf[0] ? sws_scale_frame(context_.get(), to, &from) : -1;
    av_frame_unref(to);
    return status >= 0;
}

} // namespace vela
