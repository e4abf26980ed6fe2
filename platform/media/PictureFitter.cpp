#include "platform/media/PictureFitter.h"

#include "platform/frames/PixelConversion.h"
#include "platform/frames/PixelMaker.h"

#include <algorithm>

extern "C" {
#include <libavutil/imgutils.h>
#include <libavutil/pixdesc.h>
#include <libswscale/swscale.h>
}

namespace vela {

namespace {

// Where a picture lies that is fitted in whole, on even lines. One that lacks only a column or row fills the frame.
QRect fittedPlace(QSize picture, QSize frame) {
    const QSize fitted = picture.scaled(frame, Qt::KeepAspectRatio).expandedTo({2, 2});
    if (fitted.width() >= frame.width() - 1 && fitted.height() >= frame.height() - 1) return {{0, 0}, frame};
    const QSize even(fitted.width() & ~1, fitted.height() & ~1);
    return {{(frame.width() - even.width()) / 2 & ~1, (frame.height() - even.height()) / 2 & ~1}, even};
}

// The bytes of the buffer as a frame that keeps it alive.
LibavPtr<AVFrame> frameAround(const PixelBufferRef& buffer) {
    LibavPtr<AVFrame> frame(buffer ? av_frame_alloc() : nullptr);
    if (!frame) return nullptr;
    frame->width = buffer->width(), frame->height = buffer->height();
    frame->format = libavPixelFormat(buffer->format());
    for (int i = 0; i < buffer->planeCount(); ++i) {
        frame->data[i] = const_cast<uint8_t*>(buffer->plane(i).data);
        frame->linesize[i] = buffer->plane(i).bytesPerRow;
    }
    auto* holder = new PixelBufferRef(buffer);
    frame->buf[0] = av_buffer_create(
        frame->data[0], size_t(buffer->bytesPerRow()) * buffer->height(),
        [](void* opaque, uint8_t*) { delete static_cast<PixelBufferRef*>(opaque); }, holder, AV_BUFFER_FLAG_READONLY);
    if (frame->buf[0]) return frame;
    delete holder;
    return nullptr;
}

int matrixFor(QSize size) {
    return size.height() <= 576 ? SWS_CS_ITU601 : SWS_CS_ITU709;
}

int matrixOf(const PixelBuffer& picture) {
    const QString& name = picture.attachments.yCbCrMatrix;
    return name.isEmpty() ? matrixFor(picture.size()) : name == QLatin1String("601") ? SWS_CS_ITU601 : SWS_CS_ITU709;
}

} // namespace

QSize evenSize(QSize size) {
    return QSize(size.width() & ~1, size.height() & ~1).expandedTo({2, 2});
}

LibavPtr<AVFrame> PictureFitter::fit(const PixelBufferRef& picture) {
    if (format_ == AV_PIX_FMT_NV12 && picture->size() == size_ && hasUsualMatrix(*picture)) return share(picture);
    PixelBufferRef source = picture;
    if (source->attachments.straightAlpha || source->format() == PixelFormat::UYVY ||
        (source->size() != size_ && hasPixelMaker(*source)))
        source = PixelBuffer::bgra(source);
    auto from = frameAround(source);
    if (!from) return nullptr;
    const QSize shown = evenSize(source->size()) == size_ ? size_.boundedTo(source->size()) : source->size();
    from->width = shown.width(), from->height = shown.height();
    // Over black, premultiplied colours stay as they are.
    if (format_ != AV_PIX_FMT_BGRA && from->format == AV_PIX_FMT_BGRA) from->format = AV_PIX_FMT_BGR0;

    LibavPtr<AVFrame> to(av_frame_alloc());
    if (!to) return nullptr;
    to->width = size_.width(), to->height = size_.height(), to->format = format_;
    if (av_frame_get_buffer(to.get(), 0) < 0) return nullptr;
    const QRect place = fittedPlace(shown, size_);
    if (place.size() != size_) {
        ptrdiff_t strides[4];
        std::copy_n(to->linesize, 4, strides);
        av_image_fill_black(to->data, strides, AVPixelFormat(format_), AVCOL_RANGE_MPEG, to->width, to->height);
    }
    const AVPixFmtDescriptor* kind = av_pix_fmt_desc_get(AVPixelFormat(format_));
    uint8_t* planes[4] = {};
    for (int i = 0; i < 4 && to->data[i]; ++i) {
        const bool isChroma = i == 1 || i == 2;
        const int x = place.x() >> (isChroma ? kind->log2_chroma_w : 0);
        const int y = place.y() >> (isChroma ? kind->log2_chroma_h : 0);
        planes[i] = to->data[i] + ptrdiff_t(y) * to->linesize[i] + x * kind->comp[i].step;
    }
    const bool isRgb = av_pix_fmt_desc_get(AVPixelFormat(from->format))->flags & AV_PIX_FMT_FLAG_RGB;
    const bool isFull = isRgb || source->format() == PixelFormat::NV12FullRange;
    const Scaler::Side fromSide{shown, from->format, matrixOf(*source), isFull};
    const Scaler::Side toSide{place.size(), format_, matrixFor(size_), false};
    return scaler_.scale(*from, fromSide, planes, to->linesize, toSide) ? std::move(to) : nullptr;
}

// The usual case, without scaling: several encoders of one picture share the conversion.
LibavPtr<AVFrame> PictureFitter::share(const PixelBufferRef& picture) const {
    if (picture->format() == PixelFormat::NV12) return frameAround(picture);
    return frameAround(picture->derived(int(PixelFormat::NV12), [&]() -> std::shared_ptr<PixelBuffer> {
        auto converted = PixelBuffer::create(size_, PixelFormat::NV12);
        return converted && convertPixels(*picture, *converted) ? converted : nullptr;
    }));
}

} // namespace vela
