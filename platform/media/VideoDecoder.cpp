#include "platform/media/VideoDecoder.h"

#include "platform/media/Codecs.h"
#include "platform/media/PictureConverter.h"
#include "platform/threads/Processors.h"

#include <algorithm>

extern "C" {
#include <libavcodec/avcodec.h>
}

namespace vela {

namespace {

constexpr AVRational timeBase{1, 1'000'000'000};

class LibavVideoDecoder : public VideoDecoder {
public:
    LibavVideoDecoder(LibavPtr<AVCodecContext> context, PixelFormat format)
        : context_(std::move(context)), packet_(av_packet_alloc()), frame_(av_frame_alloc()), converter_(format) {}

    Result<std::vector<SampleBufferRef>> decode(const SampleBufferRef& sample) override {
        if (int status = av_new_packet(packet_.get(), int(sample->data.size())); status < 0)
            return mediaError(QStringLiteral("Cannot decode a picture"), status);
        std::copy(sample->data.begin(), sample->data.end(), packet_->data);
        packet_->pts = streamTime(sample->presentationTime(), timeBase);
        packet_->dts =
            sample->timing.decodeTime.isNumeric() ? streamTime(sample->timing.decodeTime, timeBase) : AV_NOPTS_VALUE;
        if (sample->duration().isNumeric()) packet_->duration = streamTime(sample->duration(), timeBase);
        if (sample->isKeyFrame) packet_->flags |= AV_PKT_FLAG_KEY;
        const int status = avcodec_send_packet(context_.get(), packet_.get());
        av_packet_unref(packet_.get());
        auto pictures = takePictures();
        if (status < 0 && pictures.empty()) return mediaError(QStringLiteral("Cannot decode a picture"), status);
        return pictures;
    }

    std::vector<SampleBufferRef> finish() override {
        avcodec_send_packet(context_.get(), nullptr);
        auto pictures = takePictures();
        avcodec_flush_buffers(context_.get());
        return pictures;
    }

private:
    std::vector<SampleBufferRef> takePictures() {
        std::vector<SampleBufferRef> pictures;
        while (avcodec_receive_frame(context_.get(), frame_.get()) == 0) {
            const SampleTiming timing{mediaTime(durationOf(*frame_), timeBase),
                                      mediaTime(frame_->best_effort_timestamp, timeBase)};
            if (auto image = converter_.convert(*frame_)) pictures.push_back(SampleBuffer::video(image, timing));
            av_frame_unref(frame_.get());
        }
        return pictures;
    }

    LibavPtr<AVCodecContext> context_;
    LibavPtr<AVPacket> packet_;
    LibavPtr<AVFrame> frame_;
    PictureConverter converter_;
};

} // namespace

Result<std::unique_ptr<VideoDecoder>> VideoDecoder::create(const FormatDescription& format, PixelFormat pixelFormat,
                                                           bool lowDelay) {
    const AVCodec* codec = avcodec_find_decoder(AVCodecID(libavCodecId(format.subtype)));
    LibavPtr<AVCodecContext> context(codec ? avcodec_alloc_context3(codec) : nullptr);
    if (!context) return mediaError(QStringLiteral("No decoder is installed for this codec"));
    const QByteArray& configuration = format.codecConfiguration;
    if (!configuration.isEmpty()) {
        context->extradata =
            static_cast<uint8_t*>(av_mallocz(size_t(configuration.size()) + AV_INPUT_BUFFER_PADDING_SIZE));
        if (!context->extradata) return mediaError(QStringLiteral("Cannot decode"), AVERROR(ENOMEM));
        std::copy(configuration.begin(), configuration.end(), context->extradata);
        context->extradata_size = int(configuration.size());
    }
    context->width = format.dimensions.width(), context->height = format.dimensions.height();
    context->pkt_timebase = timeBase;
    context->thread_count = std::min(processorCount(), 16);
    if (lowDelay) {
        context->thread_type = FF_THREAD_SLICE; // threads for whole pictures hold back one each
        context->flags |= AV_CODEC_FLAG_LOW_DELAY;
    }
    if (int status = avcodec_open2(context.get(), codec, nullptr); status < 0)
        return mediaError(QStringLiteral("Cannot decode %1").arg(QString::fromUtf8(codec->name)), status);
    return std::unique_ptr<VideoDecoder>(std::make_unique<LibavVideoDecoder>(std::move(context), pixelFormat));
}

} // namespace vela
