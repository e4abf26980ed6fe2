#include "platform/media/Scaler.h"

#include "platform/threads/ParallelFor.h"
#include "platform/threads/Processors.h"

#include <algorithm>
#include <atomic>

extern "C" {
#include <libavutil/frame.h>
#include <libavutil/opt.h>
#include <libavutil/pixdesc.h>
#include <libswscale/swscale.h>
}

namespace vela {

int libavPixelFormat(PixelFormat format) {
    switch (format) {
    case PixelFormat::BGRA:
        return AV_PIX_FMT_BGRA;
    case PixelFormat::BGRX:
        return AV_PIX_FMT_BGR0;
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

namespace {

LibavPtr<SwsContext> contextFor(const Scaler::Side& from, const Scaler::Side& to) {
    LibavPtr<SwsContext> context(sws_alloc_context());
    if (!context) return nullptr;
    av_opt_set_int(context.get(), "srcw", from.size.width(), 0);
    av_opt_set_int(context.get(), "srch", from.size.height(), 0);
    av_opt_set_int(context.get(), "src_format", from.format, 0);
    av_opt_set_int(context.get(), "dstw", to.size.width(), 0);
    av_opt_set_int(context.get(), "dsth", to.size.height(), 0);
    av_opt_set_int(context.get(), "dst_format", to.format, 0);
    av_opt_set_int(context.get(), "sws_flags", from.size == to.size ? SWS_BILINEAR : SWS_BICUBIC, 0);
    if (sws_init_context(context.get(), nullptr, nullptr) < 0) return nullptr;
    sws_setColorspaceDetails(context.get(), sws_getCoefficients(from.matrix), from.isFullRange,
                             sws_getCoefficients(to.matrix), to.isFullRange, 0, 1 << 16, 1 << 16);
    return context;
}

bool scaleRows(SwsContext* context, const AVFrame& from, AVFrame& to, int begin, int height) {
    const bool isDone = sws_frame_start(context, &to, &from) >= 0 &&
                        sws_send_slice(context, 0, unsigned(from.height)) >= 0 &&
                        sws_receive_slice(context, unsigned(begin), unsigned(height)) >= 0;
    sws_frame_end(context);
    return isDone;
}

// Some versions of the library place a band in every plane as if that had as few rows as those of the colours. No
// number tells which, so it is tried: the lower half of a small picture must reach the last row.
bool misplacesBands() {
    constexpr int side = 32;
    const Scaler::Side kinds[] = {{{side, side}, AV_PIX_FMT_YUV420P}, {{side, side}, AV_PIX_FMT_NV12}};
    LibavPtr<AVFrame> frames[2];
    for (int i = 0; i < 2; ++i) {
        frames[i].reset(av_frame_alloc());
        if (!frames[i]) return false;
        frames[i]->width = frames[i]->height = side, frames[i]->format = kinds[i].format;
        if (av_frame_get_buffer(frames[i].get(), 0) < 0) return false;
        std::fill_n(frames[i]->buf[0]->data, frames[i]->buf[0]->size, i == 0 ? 128 : 0);
    }
    const auto context = contextFor(kinds[0], kinds[1]);
    return context && scaleRows(context.get(), *frames[0], *frames[1], side / 2, side / 2) &&
           frames[1]->data[0][(side - 1) * frames[1]->linesize[0]] == 0;
}

} // namespace

bool Scaler::Band::scale(const AVFrame& from, uint8_t* const* planes, const int* strides, const Side& to) const {
    static const bool isMisplaced = misplacesBands();
    target->width = to.size.width(), target->height = to.size.height(), target->format = to.format;
    const int rowsTooHigh =
        isMisplaced ? begin - (begin >> av_pix_fmt_desc_get(AVPixelFormat(to.format))->log2_chroma_h) : 0;
    for (int i = 0; i < 4; ++i) {
        const bool isColor = i == 1 || i == 2;
        target->data[i] = planes[i] ? planes[i] + (isColor ? 0 : ptrdiff_t(rowsTooHigh) * strides[i]) : nullptr;
        target->linesize[i] = strides[i];
    }
    // The scaler takes no frame without a counted buffer; this one owns nothing.
    target->buf[0] = av_buffer_create(
        planes[0], 1, [](void*, uint8_t*) {}, nullptr, 0);
    const bool isDone = target->buf[0] && scaleRows(context.get(), from, *target, begin, height);
    av_frame_unref(target.get());
    return isDone;
}

// The library's own threads are not used: each picture waits until every one of them has had its turn, which takes long
// on a busy machine.
bool Scaler::prepare(const Side& from, const Side& to) {
    if (sides_ == std::pair(from, to)) return true;
    sides_.reset();
    bands_.clear();
    const int height = to.size.height(), processors = processorCount();
    const auto whole = contextFor(from, to);
    if (!whole) return false;
    // The library takes no band with a part of the rows that share their colours, not even the last.
    const bool isDivisible = height % int(sws_receive_slice_alignment(whole.get())) == 0;
    const int count = isDivisible ? std::clamp(height / 64, 1, std::min(processors, 16)) : 1;
    for (int i = 0, begin = 0; i < count; ++i) {
        const int end = i + 1 == count ? height : height * (i + 1) / count & ~15;
        bands_.push_back({contextFor(from, to), LibavPtr<AVFrame>(av_frame_alloc()), begin, end - begin});
        if (!bands_.back().context || !bands_.back().target) return false;
        begin = end;
    }
    sides_ = {from, to};
    return true;
}

bool Scaler::scale(const AVFrame& from, const Side& fromSide, uint8_t* const* planes, const int* strides,
                   const Side& toSide) {
    if (!prepare(fromSide, toSide)) return false;
    std::atomic<bool> isDone = true;
    parallelFor(int(bands_.size()), [&](int band) {
        if (!bands_[size_t(band)].scale(from, planes, strides, toSide)) isDone = false;
    });
    return isDone;
}

} // namespace vela
