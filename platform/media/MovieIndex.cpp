#include "platform/media/MovieIndex.h"

#include "platform/media/Libav.h"
#include "platform/media/MovieBoxes.h"
#include "platform/object/Try.h"

#include <QFile>
#include <algorithm>
#include <cerrno>
#include <numeric>
#include <unistd.h>

namespace vela {

// All samples of one track, in the order of decoding.
struct MovieIndex::Samples {
    struct Chunk {
        qint64 offset;
        quint32 count;
    };
    std::vector<quint32> sizes, durations;
    std::vector<qint32> delays; // from decoding to showing
    std::vector<quint32> keys;  // numbers from 1
    std::vector<Chunk> chunks;
    qint64 duration = 0;
    quint32 bytesPerFrame = 0; // of linear PCM
};

namespace {

using Samples = MovieIndex::Samples;

constexpr quint32 notSynchronized = 0x10000; // the flag of samples that are no key frames
constexpr qint64 largestIndex = 1 << 30;

// Two numbers for each run of equal values.
template <typename T> QByteArray runs(const std::vector<T>& values) {
    QByteArray entries;
    quint32 count = 0;
    for (size_t begin = 0, end; begin < values.size(); begin = end, ++count) {
        for (end = begin; end < values.size() && values[end] == values[begin];) ++end;
        appendNumber(entries, quint32(end - begin));
        appendNumber(entries, quint32(values[begin]));
    }
    QByteArray table;
    appendNumber(table, count);
    return table + entries;
}

QByteArray withVersion(quint8 version, const QByteArray& table) {
    QByteArray result(4, 0);
    result[0] = char(version);
    return result + table;
}

QByteArray tableOf(const QByteArray& type, std::initializer_list<quint32> first,
                   const std::vector<quint32>& rest = {}) {
    QByteArray table;
    for (quint32 number : first) appendNumber(table, number);
    for (quint32 number : rest) appendNumber(table, number);
    return boxBytes(type, withVersion(0, table));
}

// How many samples each chunk has, then their sizes, then where the chunks lie.
QByteArray placeTables(const std::vector<Samples::Chunk>& chunks, const QByteArray& sizes) {
    std::vector<quint32> groups;
    QByteArray offsets;
    const bool isLarge = !chunks.empty() && chunks.back().offset > UINT32_MAX;
    appendNumber(offsets, quint32(chunks.size()));
    for (size_t i = 0; i < chunks.size(); ++i) {
        if (i == 0 || chunks[i].count != chunks[i - 1].count)
            groups.insert(groups.end(), {quint32(i + 1), chunks[i].count, 1});
        if (isLarge)
            appendNumber(offsets, chunks[i].offset);
        else
            appendNumber(offsets, quint32(chunks[i].offset));
    }
    return tableOf("stsc", {quint32(groups.size() / 3)}, groups) + sizes +
           boxBytes(isLarge ? "co64" : "stco", withVersion(0, offsets));
}

QByteArray packetTables(const Samples& samples) {
    const auto& delays = samples.delays;
    QByteArray result = boxBytes("stts", withVersion(0, runs(samples.durations)));
    if (std::any_of(delays.begin(), delays.end(), [](qint32 delay) { return delay != 0; })) {
        const bool isSigned = std::any_of(delays.begin(), delays.end(), [](qint32 delay) { return delay < 0; });
        result += boxBytes("ctts", withVersion(isSigned, runs(delays)));
    }
    if (samples.keys.size() < samples.sizes.size())
        result += tableOf("stss", {quint32(samples.keys.size())}, samples.keys);
    return result + placeTables(samples.chunks, tableOf("stsz", {0, quint32(samples.sizes.size())}, samples.sizes));
}

QByteArray frameTables(const Samples& samples) {
    auto chunks = samples.chunks;
    auto packet = samples.sizes.begin();
    quint32 frames = 0;
    for (auto& chunk : chunks) {
        const auto first = std::exchange(packet, packet + chunk.count);
        chunk.count = quint32(std::accumulate(first, packet, qint64(0)) / samples.bytesPerFrame);
        frames += chunk.count;
    }
    return tableOf("stts", {1, frames, 1}) + placeTables(chunks, tableOf("stsz", {samples.bytesPerFrame, frames}));
}

// After a day there are more frames of sound than the tables can count. Packets are then better than nothing.
QByteArray tables(const Samples& samples) {
    const bool countsFrames = samples.bytesPerFrame > 0 && samples.duration > 0 && samples.duration <= UINT32_MAX;
    return countsFrames ? frameTables(samples) : packetTables(samples);
}

Result<QByteArray> bytesAt(const QFile& file, qint64 offset, qint64 size) {
    QByteArray bytes(std::min(size, largestIndex), Qt::Uninitialized);
    const ssize_t count = ::pread(file.handle(), bytes.data(), size_t(bytes.size()), offset);
    if (count == size) return bytes;
    return mediaError(QStringLiteral("Cannot read %1 again").arg(file.fileName()), count < 0 ? -errno : -EIO);
}

// What a fragment says of its samples unless they say it themselves.
struct Defaults {
    quint32 track = 0, duration = 0, size = 0, flags = 0;
};

Defaults readDefaults(const QByteArray& header) {
    const quint32 present = numberAt<quint32>(header, 0);
    qsizetype at = 8;
    auto next = [&](quint32 flag) {
        if (!(present & flag)) return 0u;
        at += 4;
        return numberAt<quint32>(header, at - 4);
    };
    Defaults defaults{numberAt<quint32>(header, 4)};
    if (present & 1) at += 8; // a base of offsets, which we never write
    next(2);
    defaults.duration = next(8), defaults.size = next(16), defaults.flags = next(32);
    return defaults;
}

void readRun(const QByteArray& run, const Defaults& defaults, qint64 fragment, Samples& samples) {
    const quint32 present = numberAt<quint32>(run, 0), count = numberAt<quint32>(run, 4);
    qsizetype at = 8;
    auto next = [&](quint32 flag, quint32 otherwise) {
        if (!(present & flag)) return otherwise;
        at += 4;
        return numberAt<quint32>(run, at - 4);
    };
    auto& chunk = samples.chunks.emplace_back(Samples::Chunk{fragment + qint32(next(1, 0)), 0});
    quint32 firstFlags = next(4, defaults.flags);
    for (quint32 i = 0; i < count && at <= run.size(); ++i, ++chunk.count) {
        samples.durations.push_back(next(0x100, defaults.duration));
        samples.sizes.push_back(next(0x200, defaults.size));
        const quint32 flags = next(0x400, i == 0 ? firstFlags : defaults.flags);
        samples.delays.push_back(qint32(next(0x800, 0)));
        samples.duration += samples.durations.back();
        if (!(flags & notSynchronized)) samples.keys.push_back(quint32(samples.sizes.size()));
    }
}

void readFragment(const QByteArray& content, qint64 offset, std::map<quint32, Samples>& tracks) {
    for (const MovieBox& track : boxesIn(content)) {
        if (track.type != "traf") continue;
        Defaults defaults;
        for (const MovieBox& box : boxesIn(track.content)) {
            if (box.type == "tfhd") defaults = readDefaults(box.content);
            if (box.type == "trun") readRun(box.content, defaults, offset, tracks[defaults.track]);
        }
    }
}

// The header boxes begin with a version, on which the width of times depends.
void putDuration(QByteArray& header, qsizetype atNarrow, qsizetype atWide, qint64 duration) {
    if (header.startsWith('\1'))
        putNumber(header, atWide, duration);
    else
        putNumber(header, atNarrow, quint32(duration));
}

// With wide times only for a film that has more units than fit the narrow form: not every reader knows them.
QByteArray mediaHeader(QByteArray header, qint64 duration) {
    if (header.startsWith('\1') || duration <= INT32_MAX) {
        putDuration(header, 16, 24, duration);
        return header;
    }
    QByteArray result = withVersion(1, {});
    appendNumber(result, quint64(numberAt<quint32>(header, 4)));
    appendNumber(result, quint64(numberAt<quint32>(header, 8)));
    result += header.mid(12, 4);
    appendNumber(result, duration);
    return result + header.mid(20);
}

// Completes a track of the movie's head.
class TrackHead {
public:
    TrackHead(const Samples& samples, qint64 movieScale) : samples_(samples), movieScale_(movieScale) {}

    QByteArray complete(const QByteArray& track) {
        for (const MovieBox& media : boxesIn(track)) {
            if (media.type != "mdia") continue;
            for (const MovieBox& box : boxesIn(media.content)) {
                if (box.type == "mdhd") scale_ = numberAt<quint32>(box.content, box.content.startsWith('\1') ? 20 : 12);
            }
        }
        return changedBoxes(track, [this](const MovieBox& box) { return boxBytes(box.type, change(box)); });
    }
    qint64 duration() const { return duration_; } // in the movie's scale, edits included

private:
    QByteArray change(const MovieBox& box) {
        QByteArray content = box.content;
        auto inner = [this](const MovieBox& child) { return boxBytes(child.type, change(child)); };
        if (box.type == "tkhd") {
            duration_ = inMovieScale(samples_.duration);
            putDuration(content, 20, 28, duration_);
        } else if (box.type == "mdhd") {
            return mediaHeader(content, samples_.duration);
        } else if (box.type == "elst") {
            return completeEdits(content);
        } else if (box.type == "edts" || box.type == "mdia" || box.type == "minf") {
            return changedBoxes(content, inner);
        } else if (box.type == "stbl") {
            return changedBoxes(content,
                                [](const MovieBox& table) {
                                    return table.type == "stsd" ? boxBytes(table.type, table.content) : QByteArray();
                                }) +
                   tables(samples_);
        }
        return content;
    }

    // The edit that shows the samples had no end yet.
    QByteArray completeEdits(QByteArray edits) {
        const bool isWide = edits.startsWith('\1');
        duration_ = 0;
        for (qsizetype at = 8; at < edits.size(); at += isWide ? 20 : 12) {
            const qint64 begin = isWide ? numberAt<qint64>(edits, at + 8) : numberAt<qint32>(edits, at + 4);
            if (begin >= 0) {
                const qint64 length = inMovieScale(samples_.duration - begin);
                if (isWide)
                    putNumber(edits, at, length);
                else
                    putNumber(edits, at, quint32(length));
            }
            duration_ += isWide ? numberAt<qint64>(edits, at) : numberAt<quint32>(edits, at);
        }
        return edits;
    }

    qint64 inMovieScale(qint64 time) const {
        return scale_ > 0 ? (std::max<qint64>(time, 0) * movieScale_ + scale_ - 1) / scale_ : 0;
    }

    const Samples& samples_;
    const qint64 movieScale_;
    qint64 scale_ = 0, duration_ = 0;
};

// The header of a box of samples, wide enough for any length.
QByteArray samplesHeader(qint64 length) {
    QByteArray header;
    appendNumber(header, quint32(1));
    header += "mdat";
    appendNumber(header, length);
    return header;
}

QByteArray completeHead(const QByteArray& head, const std::map<quint32, Samples>& tracks) {
    qint64 scale = 1000, duration = 0;
    for (const MovieBox& box : boxesIn(head)) {
        if (box.type == "mvhd") scale = numberAt<quint32>(box.content, box.content.startsWith('\1') ? 20 : 12);
    }
    const Samples none;
    QByteArray result = changedBoxes(head, [&](const MovieBox& box) -> QByteArray {
        if (box.type == "mvex") return {};
        if (box.type != "trak") return boxBytes(box.type, box.content);
        quint32 number = 0;
        for (const MovieBox& child : boxesIn(box.content)) {
            if (child.type == "tkhd")
                number = numberAt<quint32>(child.content, child.content.startsWith('\1') ? 20 : 12);
        }
        const auto samples = tracks.find(number);
        TrackHead track(samples == tracks.end() ? none : samples->second, scale);
        const QByteArray bytes = boxBytes("trak", track.complete(box.content));
        duration = std::max(duration, track.duration());
        return bytes;
    });
    return changedBoxes(result, [&](const MovieBox& box) {
        QByteArray content = box.content;
        if (box.type == "mvhd") putDuration(content, 16, 24, duration);
        return boxBytes(box.type, content);
    });
}

} // namespace

MovieIndex::MovieIndex(QFile& file) : file_(file), tracks_(std::make_unique<std::map<quint32, Samples>>()) {}
MovieIndex::~MovieIndex() = default;

void MovieIndex::setBytesPerFrame(quint32 track, quint32 bytes) {
    (*tracks_)[track].bytesPerFrame = bytes;
}

Result<void> MovieIndex::follow(qint64 end) {
    while (followed_ < end) {
        TRY(const auto header, bytesAt(file_, followed_, std::min<qint64>(16, end - followed_)));
        qint64 size = numberAt<quint32>(header, 0);
        if (size == 1) size = numberAt<qint64>(header, 8);
        if (size < 8 || size > end - followed_)
            return mediaError(QStringLiteral("%1 is not whole").arg(file_.fileName()));
        const QByteArray type = header.mid(4, 4);
        if (type == "free") room_ = size - 8, roomOffset_ = followed_ + 8;
        if (type == "moov" || type == "moof") {
            TRY(const auto content, bytesAt(file_, followed_ + 8, size - 8));
            if (type == "moof")
                readFragment(content, followed_, *tracks_);
            else
                head_ = content, headOffset_ = followed_;
        }
        followed_ += size;
    }
    return {};
}

Result<FilePatch> MovieIndex::append() {
    const qint64 end = file_.size();
    TRY(follow(end));
    const bool hasSamples =
        std::ranges::any_of(*tracks_, [](const auto& track) { return !track.second.sizes.empty(); });
    if (head_.isEmpty() || !hasSamples) return FilePatch();
    QByteArray index = boxBytes("moov", completeHead(head_, *tracks_));
    const bool isInFront = index.size() + 16 <= room_;
    const qint64 offset = isInFront ? roomOffset_ : end;
    if (isInFront) index += samplesHeader(end - offset - index.size());
    if (::pwrite(file_.handle(), index.constData(), size_t(index.size()), offset) != index.size()) {
        file_.resize(end);
        return mediaError(QStringLiteral("No room for the index of %1").arg(file_.fileName()));
    }
    return FilePatch{headOffset_, samplesHeader(offset - headOffset_)};
}

} // namespace vela
