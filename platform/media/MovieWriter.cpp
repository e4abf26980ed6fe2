#include "platform/media/MovieWriter.h"

#include "platform/data/OpenFilePath.h"
#include "platform/media/Codecs.h"
#include "platform/media/DiskError.h"
#include "platform/media/Libav.h"
#include "platform/media/MovieBoxes.h"
#include "platform/media/MovieIndex.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"
#include "platform/threads/Queue.h"

#include <QDateTime>
#include <QFile>
#include <QFileInfo>
#include <QtEndian>
#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

namespace vela {

namespace {

constexpr int pictureTimescale = 120000; // whole numbers for the frames of all usual rates
constexpr int bufferSize = 1 << 18;
constexpr auto longestInMemory = std::chrono::seconds(2);
constexpr Seconds longestEnd{3};
constexpr quint32 indexRoom = 2 << 20; // lasts for about an hour

AVCodecID pcmCodec(const AudioStreamDescription& format) {
    const bool big = format.flags & AudioStreamDescription::BigEndian;
    switch (format.bitsPerChannel) {
    case 8:
        return AV_CODEC_ID_PCM_S8;
    case 16:
        return big ? AV_CODEC_ID_PCM_S16BE : AV_CODEC_ID_PCM_S16LE;
    case 24:
        return big ? AV_CODEC_ID_PCM_S24BE : AV_CODEC_ID_PCM_S24LE;
    case 32:
        if (format.isFloat()) return big ? AV_CODEC_ID_PCM_F32BE : AV_CODEC_ID_PCM_F32LE;
        return big ? AV_CODEC_ID_PCM_S32BE : AV_CODEC_ID_PCM_S32LE;
    case 64:
        return big ? AV_CODEC_ID_PCM_F64BE : AV_CODEC_ID_PCM_F64LE;
    default:
        return AV_CODEC_ID_NONE;
    }
}

const char* muxerName(MovieWriter::Container container) {
    return container == MovieWriter::Container::QuickTime ? "mov"
           : container == MovieWriter::Container::Flv     ? "flv"
                                                          : "mp4";
}

void describeStream(AVStream& stream, const FormatDescription& format) {
    AVCodecParameters& parameters = *stream.codecpar;
    const QByteArray& configuration = format.codecConfiguration;
    if (!configuration.isEmpty()) {
        parameters.extradata =
            static_cast<uint8_t*>(av_mallocz(size_t(configuration.size()) + AV_INPUT_BUFFER_PADDING_SIZE));
        std::copy(configuration.begin(), configuration.end(), parameters.extradata);
        parameters.extradata_size = int(configuration.size());
    }
    if (format.mediaType == MediaType::Video) {
        parameters.codec_type = AVMEDIA_TYPE_VIDEO;
        parameters.codec_id = AVCodecID(libavCodecId(format.subtype));
        parameters.width = format.dimensions.width(), parameters.height = format.dimensions.height();
        parameters.color_primaries = AVCOL_PRI_BT709;
        parameters.color_trc = AVCOL_TRC_BT709;
        parameters.color_space = parameters.height <= 576 ? AVCOL_SPC_SMPTE170M : AVCOL_SPC_BT709;
        // Of 720 × 576 and 1440 × 1080 pixels editors think that they are no squares, unless they are told.
        stream.sample_aspect_ratio = parameters.sample_aspect_ratio = {1, 1};
        parameters.field_order = AV_FIELD_PROGRESSIVE;
        // Editors look for alpha only where the film says that it has some.
        if (format.subtype == fourCharCode("ap4h") || format.subtype == fourCharCode("ap4x"))
            parameters.bits_per_coded_sample = 32;
        stream.time_base = {1, pictureTimescale};
    } else {
        parameters.codec_type = AVMEDIA_TYPE_AUDIO;
        parameters.codec_id = format.audio.isPcm() ? pcmCodec(format.audio) : AVCodecID(libavCodecId(format.subtype));
        parameters.sample_rate = int(format.audio.sampleRate);
        parameters.frame_size = int(format.audio.framesPerPacket);
        parameters.block_align = int(format.audio.bytesPerFrame);
        parameters.bits_per_coded_sample = int(format.audio.bitsPerChannel);
        av_channel_layout_default(&parameters.ch_layout, int(format.audio.channelsPerFrame));
        stream.time_base = {1, parameters.sample_rate};
    }
}

bool isOutOfRoom(const Error& failure) {
    return failure.code() == ENOSPC || failure.code() == EDQUOT || failure.code() == EFBIG;
}

} // namespace

struct MovieWriter::State {
    ~State() { close(); }
    int writeBytes(const uint8_t* bytes, int size);
    static int64_t seek(void* state, int64_t offset, int whence);
    Result<void> open();
    Result<void> write(int track, const SampleBuffer& sample, const SampleBuffer* next);
    void leaveRoomForIndex();
    void reachDisk();
    void fail(int reason);
    void complete(std::function<void(const Error&)> failed = {});
    void close();

    Container container;
    AVFormatContext* context = nullptr;
    LibavPtr<AVPacket> packet{av_packet_alloc()};
    QFile file;
    MovieIndex index{file};
    int64_t bytesWritten = 0, wholeBytes = 0; // whole: up to the end of a fragment
    std::vector<SampleBufferRef> held;        // of each track the last picture, until it is known how long it lasts
    Clock::time_point reachedDisk = Clock::now();
    std::unique_ptr<DiskSync> disk;
    bool isStarted = false;
    Error failure; // of the file itself; nothing is written after one
};

int MovieWriter::State::writeBytes(const uint8_t* bytes, int size) {
    for (int written = 0; written < size && !failure;) {
        const ssize_t count = ::write(file.handle(), bytes + written, size_t(size - written));
        if (count > 0)
            written += int(count);
        else if (count == 0 || errno != EINTR)
            fail(count == 0 ? ENOSPC : errno);
    }
    if (failure) return AVERROR(EIO);
    bytesWritten = std::max(bytesWritten, int64_t(::lseek(file.handle(), 0, SEEK_CUR)));
    return size;
}

int64_t MovieWriter::State::seek(void* opaque, int64_t offset, int whence) {
    QFile& file = static_cast<State*>(opaque)->file;
    if (whence == AVSEEK_SIZE) return file.size();
    const int64_t place = ::lseek(file.handle(), offset, whence);
    return place < 0 ? AVERROR(errno) : place;
}

void MovieWriter::State::fail(int reason) {
    if (!failure) failure = diskError(reason, file.fileName());
}

// Puts an empty box behind the first fragment. A disk that has no room for it gets the index at the end.
void MovieWriter::State::leaveRoomForIndex() {
    if (::posix_fallocate(file.handle(), bytesWritten, indexRoom) != 0) return;
    QByteArray header;
    appendNumber(header, indexRoom);
    header += "free";
    if (::pwrite(file.handle(), header.constData(), size_t(header.size()), bytesWritten) != header.size()) return;
    bytesWritten += indexRoom;
    avio_seek(context->pb, bytesWritten, SEEK_SET);
}

// Asks the disk to take all that is written, which also keeps the recording should the power fail.
void MovieWriter::State::reachDisk() {
    reachedDisk = Clock::now();
    if (const int reason = disk->takeFailure()) return fail(reason);
    disk->request();
}

// Makes a plain movie of the fragments. The one that a full disk took only in part goes, which leaves room for the
// index. Without an index the fragments play as well, though not in every program.
void MovieWriter::State::complete(std::function<void(const Error&)> failed) {
    if (failure && (!isOutOfRoom(failure) || !file.resize(wholeBytes))) return;
    FilePatch patch;
    if (container != Container::Flv) {
        if (auto indexed = index.append())
            patch = *indexed;
        else
            velaLog(LogRecording, 2, indexed.error().localizedDescription());
    }
    bytesWritten = file.size();
    const int reason = disk->finish(patch, longestEnd, [failed = std::move(failed), path = file.fileName()](int late) {
        if (failed) failed(diskError(late, path));
    });
    if (reason) fail(reason);
}

Result<void> MovieWriter::State::open() {
    const QString now = QDateTime::currentDateTimeUtc().toString(Qt::ISODate);
    av_dict_set(&context->metadata, "creation_time", now.toUtf8(), 0);
    auto* buffer = static_cast<unsigned char*>(av_malloc(bufferSize));
    const auto write = [](void* state, auto* bytes, int size) { // FFmpeg 7 hands out constant ones
        return static_cast<State*>(state)->writeBytes(bytes, size);
    };
    context->pb = avio_alloc_context(buffer, bufferSize, 1, this, nullptr, write, &seek);
    if (!context->pb) return mediaError(QStringLiteral("Cannot write"), AVERROR(ENOMEM));
    context->flags |= AVFMT_FLAG_FLUSH_PACKETS; // a fragment is of use only once it is in the file
    AVDictionary* options = nullptr;
    if (container != Container::Flv) {
        av_dict_set(&options, "movflags", "empty_moov+delay_moov+default_base_moof", 0);
        av_dict_set(&options, "frag_duration", "500000", 0);
        av_dict_set_int(&options, "video_track_timescale", pictureTimescale, 0);
        if (container == Container::AppleM4V) av_dict_set(&options, "brand", "M4V ", 0);
        if (container == Container::AppleM4A) av_dict_set(&options, "brand", "M4A ", 0);
    }
    const int status = avformat_write_header(context, &options);
    av_dict_free(&options);
    if (failure) return failure;
    if (status < 0) return mediaError(QStringLiteral("Cannot begin the movie"), status);
    isStarted = true;
    return {};
}

// A picture lasts until the next one, whatever it says itself: the library begins a fragment where the last one ended.
Result<void> MovieWriter::State::write(int track, const SampleBuffer& sample, const SampleBuffer* next) {
    const AVRational base = context->streams[track]->time_base;
    auto decodeTime = [&](const SampleBuffer& of) {
        return streamTime(of.timing.decodeTime.isNumeric() ? of.timing.decodeTime : of.presentationTime(), base);
    };
    packet->data = reinterpret_cast<uint8_t*>(const_cast<char*>(sample.data.constData()));
    packet->size = int(sample.data.size());
    packet->stream_index = track;
    packet->pts = streamTime(sample.presentationTime(), base);
    packet->dts = decodeTime(sample);
    packet->duration = next                            ? decodeTime(*next) - packet->dts
                       : sample.duration().isNumeric() ? streamTime(sample.duration(), base)
                                                       : 0;
    packet->flags = sample.isKeyFrame ? AV_PKT_FLAG_KEY : 0;
    // Fragments hold each track by itself; the other container needs all samples in one order.
    const int status = container == Container::Flv ? av_interleaved_write_frame(context, packet.get())
                                                   : av_write_frame(context, packet.get());
    av_packet_unref(packet.get());
    const bool isLate = Clock::now() - reachedDisk > longestInMemory;
    if (isLate && bytesWritten > wholeBytes) reachDisk();
    if (failure) {
        complete();
        close();
        return failure;
    }
    if (wholeBytes == 0 && bytesWritten > 0 && container != Container::Flv) leaveRoomForIndex();
    const bool hasGrown = std::exchange(wholeBytes, bytesWritten) < bytesWritten;
    if (hasGrown && container != Container::Flv) (void)index.follow(wholeBytes); // what stays wrong is told at the end
    if (status < 0) return mediaError(QStringLiteral("Cannot write the movie"), status);
    return {};
}

void MovieWriter::State::close() {
    if (context && context->pb) {
        avio_flush(context->pb);
        av_freep(&context->pb->buffer);
        avio_context_free(&context->pb);
    }
    avformat_free_context(context);
    context = nullptr;
    file.close();
}

MovieWriter::Container MovieWriter::containerForPath(const QString& path) {
    const QString extension = QFileInfo(path).suffix().toLower();
    return extension == QLatin1String("mp4")   ? Container::Mpeg4
           : extension == QLatin1String("m4v") ? Container::AppleM4V
           : extension == QLatin1String("m4a") ? Container::AppleM4A
           : extension == QLatin1String("flv") ? Container::Flv
                                               : Container::QuickTime;
}

MovieWriter::MovieWriter(Container container) : state_(std::make_unique<State>()) {
    state_->container = container;
    avformat_alloc_output_context2(&state_->context, nullptr, muxerName(container), nullptr);
}

MovieWriter::~MovieWriter() = default;

Result<int> MovieWriter::addTrack(const std::shared_ptr<const FormatDescription>& format) {
    AVFormatContext* context = state_->context;
    if (!context || state_->isStarted) return mediaError(QStringLiteral("Cannot add a track now"));
    const bool isVideo = format->mediaType == MediaType::Video;
    const AVCodecID codec =
        !isVideo && format->audio.isPcm() ? pcmCodec(format->audio) : AVCodecID(libavCodecId(format->subtype));
    if (codec == AV_CODEC_ID_NONE || avformat_query_codec(context->oformat, codec, FF_COMPLIANCE_NORMAL) <= 0 ||
        (isVideo && state_->container == Container::AppleM4A)) {
        return mediaError(QStringLiteral("A file of this kind cannot hold %1")
                              .arg(QString::fromUtf8(codec ? avcodec_get_name(codec) : "this codec")));
    }
    AVStream* stream = avformat_new_stream(context, nullptr);
    if (!stream) return mediaError(QStringLiteral("Cannot add a track"), AVERROR(ENOMEM));
    describeStream(*stream, *format);
    if (isVideo && state_->container != Container::Flv) stream->codecpar->codec_tag = qbswap(format->subtype);
    if (!isVideo && format->audio.isPcm())
        state_->index.setBytesPerFrame(quint32(stream->index + 1), format->audio.bytesPerFrame);
    state_->held.emplace_back();
    return stream->index;
}

void MovieWriter::setMetadata(const QVariantMap& metadata) {
    for (auto [key, value] : metadata.asKeyValueRange()) {
        if (state_->context) av_dict_set(&state_->context->metadata, key.toUtf8(), value.toString().toUtf8(), 0);
    }
}

Result<void> MovieWriter::start(const QString& path) {
    if (!state_->context || state_->isStarted) return mediaError(QStringLiteral("The movie has begun already"));
    state_->file.setFileName(path);
    if (!state_->file.open(QFile::ReadWrite | QFile::Truncate | QFile::Unbuffered))
        return mediaError(QStringLiteral("Cannot write %1: %2").arg(path, state_->file.errorString()));
    state_->disk = std::make_unique<DiskSync>(state_->file.handle());
    return state_->open();
}

Result<void> MovieWriter::append(int track, const SampleBufferRef& sample) {
    if (state_->failure) return state_->failure;
    if (!state_->isStarted || !state_->context || track < 0 || track >= int(state_->held.size()))
        return mediaError(QStringLiteral("The movie has no such track"));
    if (sample->mediaType() != MediaType::Video) return state_->write(track, *sample, nullptr);
    const SampleBufferRef last = std::exchange(state_->held[size_t(track)], sample);
    return last ? state_->write(track, *last, sample.get()) : Result<void>();
}

Result<void> MovieWriter::finish(std::function<void(const Error&)> failed) {
    if (state_->failure) return state_->failure;
    if (!state_->isStarted || !state_->context) return mediaError(QStringLiteral("The movie has not begun"));
    for (size_t track = 0; track < state_->held.size(); ++track) {
        const SampleBufferRef last = std::exchange(state_->held[track], nullptr);
        if (!last) continue;
        if (auto written = state_->write(int(track), *last, nullptr); !written) return written;
    }
    const int status = av_write_trailer(state_->context);
    avio_flush(state_->context->pb);
    if (status >= 0 || state_->failure) state_->complete(std::move(failed));
    state_->close();
    if (state_->failure) return state_->failure;
    if (status < 0) return mediaError(QStringLiteral("Cannot finish the movie"), status);
    return {};
}

QString MovieWriter::path() const {
    const QFile& file = state_->file;
    struct stat open, named;
    if (!isDiskThere() || ::fstat(file.handle(), &open) != 0) return file.fileName(); // the next writes will tell
    if (!S_ISREG(open.st_mode)) return file.fileName();                               // nobody moves a device
    if (open.st_nlink == 0) return {};
    if (::stat(QFile::encodeName(file.fileName()).constData(), &named) == 0 && named.st_ino == open.st_ino &&
        named.st_dev == open.st_dev)
        return file.fileName();
    const QString now = QFile::symLinkTarget(QStringLiteral("/proc/self/fd/%1").arg(file.handle()));
    // The drivers of some disks keep a deleted file under a hidden name, and its count of names as it was.
    const bool isDeleted = (now.endsWith(QLatin1String(" (deleted)")) && !QFile::exists(now)) ||
                           QFileInfo(now).fileName().startsWith(QLatin1String(".nfs"));
    return isDeleted ? QString() : now;
}

bool MovieWriter::isDiskThere() const {
    return isDiskOfOpenFileThere(state_->file.handle());
}

int MovieWriter::openAgain() const {
    return ::fcntl(state_->file.handle(), F_DUPFD_CLOEXEC, 0);
}

int64_t MovieWriter::bytesWritten() const {
    return state_->bytesWritten;
}

} // namespace vela
