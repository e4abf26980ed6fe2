#include "platform/media/VideoEncoder.h"

#include "platform/media/Codecs.h"
#include "platform/media/ContainerForm.h"
#include "platform/media/EncoderContext.h"
#include "platform/media/PictureFitter.h"
#include "platform/media/prores/ProResEncoder.h"
#include "platform/threads/Processors.h"

#include <QRegularExpression>
#include <cmath>
#include <map>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/opt.h>
}

namespace vela {

namespace {

// The fastest setting that still looks well, by what the machine has to do: on air nothing matters more than keeping
// up. At 2160p60 x264 takes about 5 processors for a grainy film with "veryfast", 3 with "superfast" and 2 with
// "ultrafast"; at the same data rate their pictures differ by less than 0.01 in SSIM.
const char* presetFor(AVCodecID codec, QSize size, const VideoEncoderSettings& settings) {
    if (!settings.realTime) return "medium";
    const int effort = codec == AV_CODEC_ID_HEVC ? 6 : 1; // compared with H.264
    const double pixels = double(size.width()) * size.height() * settings.expectedFrameRate * effort;
    const double load = pixels / processorCount();
    return load < 2e7 ? "veryfast" : load < 4e7 ? "superfast" : "ultrafast";
}

// Each thread keeps pictures of its own, and x264 takes one and a half for each processor: no more than a grainy film
// of that size and rate calls for. 0 leaves it to the encoder.
int threadsFor(AVCodecID codec, QSize size, const VideoEncoderSettings& settings) {
    if (codec == AV_CODEC_ID_HEVC) return 0;
    if (codec != AV_CODEC_ID_H264) return std::min(processorCount(), 16);
    constexpr double pixelsOfOne = 1.6e7; // a second, which needs a sixth of a processor
    const double pixels = double(size.width()) * size.height() * settings.expectedFrameRate;
    const int enough = std::max(2, int(std::ceil(pixels / pixelsOfOne)));
    return settings.realTime && enough <= processorCount() ? enough : 0;
}

// "H264_High_AutoLevel" or "H264_Main_4_1".
void setH264Profile(AVCodecContext& context, const QString& profileLevel) {
    static const QRegularExpression form(QStringLiteral("^H264_([A-Za-z]+)_(?:(\\d)_(\\d)|AutoLevel)$"));
    const auto match = form.match(profileLevel);
    if (!match.hasMatch()) return;
    const QString name = match.captured(1);
    // The encoder has no extended profile; what it makes for the main one is the nearest that players know.
    const char* profile = name.endsWith(QLatin1String("Baseline")) ? "baseline"
                          : name.endsWith(QLatin1String("High"))   ? "high"
                                                                   : "main";
    av_opt_set(context.priv_data, "profile", profile, 0);
    if (!match.captured(2).isEmpty()) context.level = match.captured(2).toInt() * 10 + match.captured(3).toInt();
}

class LibavVideoEncoder : public VideoEncoder {
public:
    Result<void> open(uint32_t codecType, QSize size, const VideoEncoderSettings& settings);

    const std::shared_ptr<const FormatDescription>& format() const override { return format_; }
    Result<std::vector<SampleBufferRef>> encode(const SampleBufferRef& picture, bool forceKeyFrame) override;
    Result<std::vector<SampleBufferRef>> finish() override;
    bool setAverageBitRate(int64_t bitsPerSecond) override;

private:
    void configure(QSize size, const VideoEncoderSettings& settings);
    void describe(uint32_t codecType, QSize size);
    Result<std::vector<SampleBufferRef>> takeSamples();
    SampleBufferRef sampleOf(const AVPacket& packet);

    VideoEncoderSettings settings_;
    std::shared_ptr<const FormatDescription> format_;
    LibavPtr<AVCodecContext> context_;
    LibavPtr<AVPacket> packet_;
    std::unique_ptr<PictureFitter> fitter_;
    std::atomic<int64_t> wantedBitRate_{0}; // 0: as it is
    bool canChangeBitRate_ = false, hasStartCodes_ = false, isFinished_ = false;
    int64_t keyFrameInterval_ = 0, nextKeyFrame_ = INT64_MIN, lastTime_ = INT64_MIN;
    std::map<int64_t, MediaTime> durations_; // of the pictures inside
};

Result<void> LibavVideoEncoder::open(uint32_t codecType, QSize size, const VideoEncoderSettings& settings) {
    const AVCodec* codec = videoEncoderFor(codecType);
    if (!codec) return mediaError(QStringLiteral("No encoder is installed for this codec"));
    context_.reset(avcodec_alloc_context3(codec));
    packet_.reset(av_packet_alloc());
    if (!context_ || !packet_) return mediaError(QStringLiteral("Cannot encode"), AVERROR(ENOMEM));
    configure(size, settings);
    if (int status = avcodec_open2(context_.get(), codec, nullptr); status < 0)
        return mediaError(QStringLiteral("Cannot encode %1 × %2 pixels as %3")
                              .arg(size.width())
                              .arg(size.height())
                              .arg(QString::fromUtf8(codec->name)),
                          status);
    fitter_ = std::make_unique<PictureFitter>(size, context_->pix_fmt);
    describe(codecType, size);
    return {};
}

void LibavVideoEncoder::configure(QSize size, const VideoEncoderSettings& settings) {
    AVCodecContext& context = *context_;
    const AVCodecID codec = context.codec_id;
    context.pix_fmt = codec == AV_CODEC_ID_H264 ? AV_PIX_FMT_NV12 : AV_PIX_FMT_YUV420P;
    setUpPictures(context, size, settings);
    context.flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
    context.thread_count = threadsFor(codec, size, settings);

    keyFrameInterval_ = int64_t(std::max(0.0, settings.maxKeyFrameIntervalDuration) * context.time_base.den);
    settings_ = settings;
    canChangeBitRate_ = codec == AV_CODEC_ID_H264 && context.bit_rate > 0;

    if (codec == AV_CODEC_ID_H264 || codec == AV_CODEC_ID_HEVC) {
        hasStartCodes_ = true;
        av_opt_set(context.priv_data, "preset", presetFor(codec, size, settings), 0);
        if (settings.lowDelay) av_opt_set(context.priv_data, "tune", "zerolatency", 0);
        av_opt_set_int(context.priv_data, "forced-idr", 1, 0);
        if (context.bit_rate == 0) av_opt_set_double(context.priv_data, "crf", 20, 0);
    }
    if (codec == AV_CODEC_ID_H264) {
        setH264Profile(context, settings.profileLevel);
        if (settings.constantBitRate > 0) av_opt_set(context.priv_data, "x264-params", "filler=1", 0);
    } else if (codec == AV_CODEC_ID_HEVC) {
        av_opt_set(context.priv_data, "x265-params", "log-level=none", 0);
    } else if (context.bit_rate == 0) {
        context.flags |= AV_CODEC_FLAG_QSCALE;
        context.global_quality = 3 * FF_QP2LAMBDA;
    }
}

void LibavVideoEncoder::describe(uint32_t codecType, QSize size) {
    auto format = std::make_shared<FormatDescription>();
    format->mediaType = MediaType::Video;
    format->subtype = codecType;
    format->dimensions = size;
    AVCodecParameters* parameters = avcodec_parameters_alloc();
    if (avcodec_parameters_from_context(parameters, context_.get()) >= 0)
        format->codecConfiguration = containerConfiguration(*parameters);
    avcodec_parameters_free(&parameters);
    format_ = format;
}

Result<std::vector<SampleBufferRef>> LibavVideoEncoder::encode(const SampleBufferRef& picture, bool forceKeyFrame) {
    if (isFinished_ || !picture->image) return mediaError(QStringLiteral("No picture to encode"));
    const int64_t time = picture->presentationTime().scaledTo(context_->time_base.den).value;
    if (!picture->presentationTime().isNumeric() || time <= lastTime_)
        return mediaError(QStringLiteral("Pictures must come in the order of their times"));
    if (int64_t rate = wantedBitRate_.exchange(0)) {
        (settings_.constantBitRate > 0 ? settings_.constantBitRate : settings_.averageBitRate) = rate;
        setBitRate(*context_, settings_);
    }
    auto frame = fitter_->fit(picture->image);
    if (!frame) return mediaError(QStringLiteral("Cannot encode a picture"), AVERROR(ENOMEM));
    frame->pts = lastTime_ = time;
    // By time rather than by count, as pictures may be missing. The codec's own counting only helps out.
    if (forceKeyFrame || (keyFrameInterval_ > 0 && time >= nextKeyFrame_)) {
        frame->pict_type = AV_PICTURE_TYPE_I;
        nextKeyFrame_ = time + keyFrameInterval_;
    }
    durations_[time] = picture->duration();
    if (int status = avcodec_send_frame(context_.get(), frame.get()); status < 0)
        return mediaError(QStringLiteral("Cannot encode a picture"), status);
    return takeSamples();
}

Result<std::vector<SampleBufferRef>> LibavVideoEncoder::finish() {
    if (!std::exchange(isFinished_, true)) avcodec_send_frame(context_.get(), nullptr);
    return takeSamples();
}

bool LibavVideoEncoder::setAverageBitRate(int64_t bitsPerSecond) {
    // Only this encoder listens while running, and only when it had a rate to begin with.
    if (!canChangeBitRate_ || bitsPerSecond < 1000) return false;
    wantedBitRate_ = bitsPerSecond;
    return true;
}

Result<std::vector<SampleBufferRef>> LibavVideoEncoder::takeSamples() {
    std::vector<SampleBufferRef> samples;
    for (;;) {
        const int status = avcodec_receive_packet(context_.get(), packet_.get());
        if (status == AVERROR(EAGAIN) || status == AVERROR_EOF) return samples;
        if (status < 0) return mediaError(QStringLiteral("Cannot encode a picture"), status);
        samples.push_back(sampleOf(*packet_));
        av_packet_unref(packet_.get());
    }
}

SampleBufferRef LibavVideoEncoder::sampleOf(const AVPacket& packet) {
    SampleTiming timing{{}, mediaTime(packet.pts, context_->time_base), mediaTime(packet.dts, context_->time_base)};
    if (auto duration = durations_.find(packet.pts); duration != durations_.end()) {
        timing.duration = duration->second;
        durations_.erase(duration);
    }
    QByteArray bytes = hasStartCodes_ ? withLengths(packet.data, size_t(packet.size))
                                      : QByteArray(reinterpret_cast<const char*>(packet.data), packet.size);
    return SampleBuffer::coded(format_, std::move(bytes), timing, packet.flags & AV_PKT_FLAG_KEY);
}

} // namespace

Result<std::unique_ptr<VideoEncoder>> VideoEncoder::create(uint32_t codec, QSize size,
                                                           const VideoEncoderSettings& settings) {
    if (size.isEmpty()) return mediaError(QStringLiteral("Cannot encode pictures without a size"));
    if (auto encoder = ProResEncoder::create(codec, size)) return std::unique_ptr<VideoEncoder>(std::move(encoder));
    auto encoder = std::make_unique<LibavVideoEncoder>();
    if (auto opened = encoder->open(codec, evenSize(size), settings); !opened) return opened.error();
    return std::unique_ptr<VideoEncoder>(std::move(encoder));
}

} // namespace vela
