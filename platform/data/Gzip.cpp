#include "platform/data/Gzip.h"

#include <algorithm>
#include <cerrno>
#include <limits>
#include <zlib.h>

namespace vela {

constexpr int gzipFormat = 15 + 16; // the largest window, and a gzip header

Result<QByteArray> gzippedData(const QByteArray& data) {
    if (data.isEmpty()) return data;
    z_stream stream{};
    if (deflateInit2(&stream, Z_DEFAULT_COMPRESSION, Z_DEFLATED, gzipFormat, 8, Z_DEFAULT_STRATEGY) != Z_OK)
        return posixError(ENOMEM);

    // zlib counts in 32 bits, so long data goes in piece by piece.
    constexpr qsizetype mostInput = std::numeric_limits<uInt>::max();
    QByteArray output, piece(16384, Qt::Uninitialized);
    qsizetype taken = 0;
    int result = Z_OK;
    while (result == Z_OK) {
        if (stream.avail_in == 0) {
            stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(data.constData())) + taken;
            stream.avail_in = uInt(std::min(data.size() - taken, mostInput));
            taken += stream.avail_in;
        }
        stream.next_out = reinterpret_cast<Bytef*>(piece.data());
        stream.avail_out = uInt(piece.size());
        result = deflate(&stream, taken == data.size() ? Z_FINISH : Z_NO_FLUSH);
        output.append(piece.constData(), piece.size() - stream.avail_out);
    }
    deflateEnd(&stream);
    return result == Z_STREAM_END ? Result<QByteArray>(output) : posixError(EIO);
}

Result<QByteArray> unpackedData(const QByteArray& gzipped, qsizetype most) {
    if (gzipped.size() > std::numeric_limits<uInt>::max()) return posixError(EFBIG);
    z_stream stream{};
    if (inflateInit2(&stream, gzipFormat) != Z_OK) return posixError(ENOMEM);
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(gzipped.constData()));
    stream.avail_in = uInt(gzipped.size());
    QByteArray output, piece(16384, Qt::Uninitialized);
    int result = Z_OK;
    while (result == Z_OK && output.size() <= most) {
        stream.next_out = reinterpret_cast<Bytef*>(piece.data());
        stream.avail_out = uInt(piece.size());
        result = inflate(&stream, Z_NO_FLUSH);
        output.append(piece.constData(), piece.size() - stream.avail_out);
    }
    const bool isWhole = result == Z_STREAM_END && stream.avail_in == 0 && output.size() <= most;
    inflateEnd(&stream);
    return isWhole ? Result<QByteArray>(output) : posixError(EIO);
}

} // namespace vela
