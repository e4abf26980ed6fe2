#include "platform/media/CutOffMovie.h"

#include "platform/media/Libav.h"
#include "platform/media/MovieBoxes.h"
#include "platform/media/MovieIndex.h"

#include <QFile>
#include <cerrno>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

namespace vela {

namespace {

constexpr Seconds longestSync{600};

// Where the last fragment ends that has all its samples; 0 without any, and nothing when the movie is a plain one.
std::optional<qint64> endOfFragments(QFile& file) {
    const qint64 length = file.size();
    qint64 end = 0;
    bool hasHead = false, hasFragment = false;
    for (qint64 at = 0; file.seek(at);) {
        const QByteArray header = file.read(16);
        if (header.size() < 8) break;
        const qint64 narrow = numberAt<quint32>(header, 0);
        const qint64 size = narrow == 1 && header.size() == 16 ? numberAt<qint64>(header, 8) : narrow;
        const QByteArray type = header.mid(4, 4);
        if (size < 8 || at + size > length) break;
        if (type == "mdat" && !hasHead) return std::nullopt;
        if (type == "moov" && hasHead) break; // an index that was written, but not put in force
        hasHead |= type == "moov";
        hasFragment |= type == "moof";
        at += size;
        if (type == "mdat" && hasFragment) end = at;
    }
    return end;
}

// Only the codec tells which tracks are linear PCM.
void describeSound(MovieIndex& index, const QString& path) {
    const auto movie = openMediaFile(path);
    if (!movie) return;
    for (unsigned i = 0; i < (*movie)->nb_streams; ++i) {
        const AVCodecParameters& codec = *(*movie)->streams[i]->codecpar;
        const int bits = codec.codec_type == AVMEDIA_TYPE_AUDIO ? av_get_exact_bits_per_sample(codec.codec_id) : 0;
        if (bits > 0) index.setBytesPerFrame(i + 1, quint32(bits / 8 * codec.ch_layout.nb_channels));
    }
}

} // namespace

bool isInFragments(const QString& path) {
    QFile file(path);
    if (!file.open(QFile::ReadOnly)) return false;
    const qint64 head = numberAt<quint32>(file.read(4), 0); // behind what tells the kind of the file
    return file.seek(head + 4) && file.read(4) == "moov";
}

Result<bool> completeCutOffMovie(const QString& path) {
    QFile file(path);
    if (!file.open(QFile::ReadWrite | QFile::ExistingOnly | QFile::Unbuffered)) return posixError(EACCES, path);
    const auto end = endOfFragments(file);
    // What a bad disk or line does not give now may be there all the same, and must not be cut off.
    if (file.error() != QFile::NoError) return posixError(EIO, path);
    if (end.value_or(0) == 0) return false;
    MovieIndex index(file);
    describeSound(index, path);
    if (!file.resize(*end)) return posixError(EIO, path);
    const auto patch = index.append();
    if (!patch) return patch.error();
    const int failure = DiskSync(file.handle()).finish(*patch, longestSync, {});
    if (failure) return posixError(failure, path);
    return true;
}

} // namespace vela
