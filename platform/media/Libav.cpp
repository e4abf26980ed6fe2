#include "platform/media/Libav.h"

#include "platform/media/Asset.h"
#include "platform/threads/Log.h"
#include "platform/threads/Processors.h"

#include <QFileInfo>
#include <algorithm>
#include <malloc.h>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/mathematics.h>
#include <libswresample/swresample.h>
#include <libswscale/swscale.h>
}

namespace vela {

// What the libraries have to say goes to the log, at the level for traces.
static const bool logsToOurs = [] {
    av_log_set_callback([](void* source, int level, const char* format, va_list arguments) {
        if (level > AV_LOG_WARNING || !logs(LogMovies, 4)) return;
        char line[1024];
        int printPrefix = 1;
        av_log_format_line(source, level, format, arguments, line, sizeof line, &printPrefix);
        logMessage(QString::fromUtf8(line).trimmed());
    });
    return true;
}();

// Codecs take their pictures from malloc, on threads of their own, and each round of a film has a new decoder. Left to
// itself the C library soon serves such sizes from the threads' heaps, which then grow for as long as a film loops.
static const bool returnsPictures = mallopt(M_MMAP_THRESHOLD, 1 << 20) && mallopt(M_TRIM_THRESHOLD, 4 << 20);

void LibavDeleter::operator()(AVCodecContext* context) const {
    avcodec_free_context(&context);
}
void LibavDeleter::operator()(AVFormatContext* context) const {
    avformat_close_input(&context);
}
void LibavDeleter::operator()(AVFrame* frame) const {
    av_frame_free(&frame);
}
void LibavDeleter::operator()(AVPacket* packet) const {
    av_packet_free(&packet);
}
void LibavDeleter::operator()(SwrContext* context) const {
    swr_free(&context);
}
void LibavDeleter::operator()(SwsContext* context) const {
    sws_freeContext(context);
}

Error mediaError(const QString& what, int code) {
    if (code == 0) return Error::describing(MediaErrorDomain, -11800, what);
    char text[AV_ERROR_MAX_STRING_SIZE] = {};
    av_strerror(code, text, sizeof text);
    return Error::describing(MediaErrorDomain, code, QStringLiteral("%1: %2").arg(what, QString::fromUtf8(text)));
}

MediaTime mediaTime(int64_t value, AVRational base) {
    if (value == AV_NOPTS_VALUE) return MediaTime::invalid();
    if (base.num == 1) return {value, base.den};
    return MediaTime(value * base.num, base.den);
}

int64_t streamTime(const MediaTime& time, AVRational base) {
    if (!time.isNumeric()) return time > MediaTime::zero() ? INT64_MAX : INT64_MIN;
    return av_rescale_q(time.value, {1, time.timescale}, base);
}

int64_t durationOf(const AVFrame& frame) {
    return [](const auto& frame) {
        if constexpr (requires { frame.duration; })
            return frame.duration;
        else
            return frame.pkt_duration; // FFmpeg 5
    }(frame);
}

Result<LibavPtr<AVFormatContext>> openMediaFile(const QString& path, int onlyStream,
                                                const std::atomic<bool>* isCancelled) {
    const QString what = QStringLiteral("Cannot open %1").arg(path);
    if (const QFileInfo file(path); file.exists() && !file.isFile()) // a pipe would wait for whoever writes it
        return mediaError(what, AVERROR(EINVAL));
    AVFormatContext* context = avformat_alloc_context();
    if (!context) return mediaError(what, AVERROR(ENOMEM));
    context->interrupt_callback = {
        [](void* flag) { return int(flag && static_cast<std::atomic<bool>*>(flag)->load()); },
        const_cast<std::atomic<bool>*>(isCancelled)};
    const QByteArray address = "file:" + QFile::encodeName(path);
    int status = avio_open2(&context->pb, address.constData(), AVIO_FLAG_READ, &context->interrupt_callback, nullptr);
    if (status < 0) {
        avformat_free_context(context);
        return mediaError(what, status);
    }
    AVIOContext* const bytes = context->pb;
    AVDictionary* options = nullptr;
    av_dict_set(&options, "protocol_whitelist", "none", 0); // it may be a playlist in disguise
    status = avformat_open_input(&context, address.constData(), nullptr, &options);
    av_dict_free(&options);
    if (status < 0) {
        avio_close(bytes);
        return mediaError(what, status);
    }
    context->flags &= ~AVFMT_FLAG_CUSTOM_IO; // so it closes the file
    LibavPtr<AVFormatContext> file(context);
    auto select = [&] {
        for (unsigned i = 0; onlyStream >= 0 && i < file->nb_streams; ++i)
            file->streams[i]->discard = int(i) == onlyStream ? AVDISCARD_DEFAULT : AVDISCARD_ALL;
    };
    select();
    if (status = avformat_find_stream_info(file.get(), nullptr); status < 0) return mediaError(what, status);
    select(); // some streams only appear while looking
    if (onlyStream >= int(file->nb_streams)) return mediaError(what, AVERROR_STREAM_NOT_FOUND);
    return file;
}

int readPacket(AVFormatContext& file, AVPacket& packet) {
    const int status = av_read_frame(&file, &packet);
    const bool isCutOff = status < 0 && status != AVERROR_EXIT && file.pb && file.pb->eof_reached && !file.pb->error;
    return isCutOff ? AVERROR_EOF : status;
}

// The alpha of VP8 and VP9 is a second stream beside each packet, which the library's own decoders pass over.
static const AVCodec* decoderFor(const AVStream& stream) {
    const AVCodecID id = stream.codecpar->codec_id;
    const AVDictionaryEntry* alpha = av_dict_get(stream.metadata, "alpha_mode", nullptr, 0);
    if ((id == AV_CODEC_ID_VP8 || id == AV_CODEC_ID_VP9) && alpha && qstrcmp(alpha->value, "0") != 0) {
        if (auto* codec = avcodec_find_decoder_by_name(id == AV_CODEC_ID_VP8 ? "libvpx" : "libvpx-vp9")) return codec;
    }
    return avcodec_find_decoder(id);
}

Result<LibavPtr<AVCodecContext>> openDecoder(const AVStream* stream, DecoderThreads threads, QSize size,
                                             int64_t mostPixels) {
    const AVCodec* codec = decoderFor(*stream);
    if (!codec) {
        return mediaError(QStringLiteral("No decoder for %1").arg(avcodec_get_name(stream->codecpar->codec_id)));
    }
    LibavPtr<AVCodecContext> decoder(avcodec_alloc_context3(codec));
    int status = decoder ? avcodec_parameters_to_context(decoder.get(), stream->codecpar) : AVERROR(ENOMEM);
    if (status >= 0) {
        decoder->pkt_timebase = stream->time_base;
        // Each thread keeps pictures of its own, and a show plays several films: no more than the size calls for.
        if (decoder->width > 0) size = {decoder->width, decoder->height};
        const int enough = qint64(size.width()) * size.height() <= 2048 * 1088 ? 4 : 16;
        decoder->thread_count = threads == DecoderThreads::Many ? std::min(processorCount() + 1, enough) : 1;
        decoder->max_pixels = mostPixels;
        status = avcodec_open2(decoder.get(), codec, nullptr);
    }
    if (status < 0) return mediaError(QStringLiteral("Cannot decode %1").arg(codec->name), status);
    return decoder;
}

} // namespace vela
