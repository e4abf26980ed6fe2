#include "platform/media/ContainerForm.h"

#include <QtEndian>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

namespace vela {

// Only the writer of movies knows how to make these records: has it write the head of a movie without samples, and
// takes the record out.
QByteArray containerConfiguration(const AVCodecParameters& parameters) {
    const char* name = parameters.codec_id == AV_CODEC_ID_H264 ? "avcC" : "hvcC";
    if (parameters.codec_id != AV_CODEC_ID_H264 && parameters.codec_id != AV_CODEC_ID_HEVC)
        return QByteArray(reinterpret_cast<const char*>(parameters.extradata), parameters.extradata_size);

    AVFormatContext* movie = nullptr;
    if (avformat_alloc_output_context2(&movie, nullptr, "mov", nullptr) < 0) return {};
    QByteArray head;
    AVStream* stream = avformat_new_stream(movie, nullptr);
    if (stream && avcodec_parameters_copy(stream->codecpar, &parameters) >= 0 && avio_open_dyn_buf(&movie->pb) >= 0) {
        stream->codecpar->codec_tag = 0;
        AVDictionary* options = nullptr;
        av_dict_set(&options, "movflags", "empty_moov", 0);
        const int status = avformat_write_header(movie, &options);
        av_dict_free(&options);
        if (status >= 0) av_write_trailer(movie);
        uint8_t* bytes = nullptr;
        const int size = avio_close_dyn_buf(movie->pb, &bytes);
        if (status >= 0) head = QByteArray(reinterpret_cast<const char*>(bytes), size);
        av_free(bytes);
    }
    avformat_free_context(movie);
    const qsizetype at = head.indexOf(name);
    return at < 4 ? QByteArray() : head.mid(at + 4, qsizetype(qFromBigEndian<quint32>(head.constData() + at - 4)) - 8);
}

QByteArray withLengths(const uint8_t* bytes, size_t size) {
    QByteArray result;
    result.reserve(qsizetype(size) + 16);
    auto codeAt = [&](size_t from) { // the next 00 00 01, or the end
        for (size_t i = from; i + 3 <= size; ++i) {
            if (bytes[i + 2] > 1)
                i += 2;
            else if (bytes[i] == 0 && bytes[i + 1] == 0 && bytes[i + 2] == 1)
                return i;
        }
        return size;
    };
    for (size_t code = codeAt(0); code < size;) {
        const size_t begin = code + 3;
        size_t end = code = codeAt(begin);
        while (end > begin && bytes[end - 1] == 0) --end;
        const quint32 length = qToBigEndian(quint32(end - begin));
        result.append(reinterpret_cast<const char*>(&length), 4);
        result.append(reinterpret_cast<const char*>(bytes + begin), qsizetype(end - begin));
    }
    return result;
}

} // namespace vela
