#include "libs/mediawriters/MovieFileWriter.h"

#include "libs/mediawriters/NMMOMetadata.h"
#include "libs/mediawriters/NewFile.h"
#include "platform/media/DiskError.h"
#include "platform/threads/Log.h"

#include <QFile>
#include <cerrno>
#include <thread>

namespace vela {

namespace {

// A disk that is so far behind holds up the encoder: better that pictures are left out than that memory runs out.
constexpr int64_t waitingLimit = 256 << 20;
constexpr int64_t reserveBytes = 256 << 20; // of pictures that wait for the encoder

template <typename Writer> Result<Ref<Writer>> createFor(const QUrl& url) {
    if (!url.isLocalFile() || url.fileName().isEmpty())
        return writerError(QStringLiteral("A recording needs the name of a file on this computer"));
    return make<Writer>(url);
}

} // namespace

MovieFileWriter::MovieFileWriter(const QString& name, const QUrl& url, MovieWriter::Container container)
    : EncodingWriter(name), url_(url), container_(container), output_(name + QStringLiteral(".output")) {}
MovieFileWriter::~MovieFileWriter() = default;

void MovieFileWriter::openOutput(CompletionHandler opened) {
    // Nobody waits for a recording, so a machine that is busy for a moment costs no picture.
    if (const auto& format = videoFormatDescription())
        setReserve(int(std::min<int64_t>(
            60, reserveBytes / (4 * format->dimensions.width() * int64_t(format->dimensions.height())))));
    onOutput([opened = std::move(opened)](MovieFileWriter& self) {
        auto begun = self.begin();
        if (!begun) self.movie_.reset();
        opened(begun);
    });
}

Result<void> MovieFileWriter::begin() {
    movie_ = std::make_unique<MovieWriter>(container_);
    for (auto [format, track] : {std::pair(codedVideoFormat(), &videoTrack_), {codedAudioFormat(), &audioTrack_}}) {
        if (!format) continue;
        auto added = movie_->addTrack(format);
        if (!added) return added.error();
        *track = *added;
    }
    if (auto metadata = std::dynamic_pointer_cast<NMMOMetadata>(this->metadata())) {
        QVariantMap texts = metadata->texts();
        if (texts.contains(QStringLiteral("comments")))
            texts[QStringLiteral("comment")] = texts.take(QStringLiteral("comments"));
        movie_->setMetadata(texts);
    }
    const QString path = url_.toLocalFile();
    if (auto created = createNewFile(path); !created) return created;
    auto started = movie_->start(path);
    if (!started) QFile::remove(path);
    return started;
}

void MovieFileWriter::onOutput(std::function<void(MovieFileWriter&)> work) {
    output_.async([self = refOf(this), work = std::move(work)] {
        self->busySince_ = Clock::now();
        work(*self);
        self->busySince_ = Clock::time_point::max();
    });
}

bool MovieFileWriter::isStuck() {
    const Clock::time_point since = busySince_, now = Clock::now();
    if (isStuck_ || since > now || now - since < patience_.load()) return isStuck_;
    std::this_thread::sleep_for(std::chrono::milliseconds(100)); // perhaps it was the whole program that stood still
    if (busySince_.load() == since) isStuck_ = true;
    return isStuck_;
}

void MovieFileWriter::write(const SampleBufferRef& coded) {
    while (waitingBytes_ > waitingLimit && !isStuck()) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    if (isStuck()) return endWithError(diskError(EIO, url_.toLocalFile()));
    const int64_t size = coded->data.size();
    waitingBytes_ += size;
    onOutput([coded, size](MovieFileWriter& self) {
        self.append(coded);
        self.waitingBytes_ -= size;
    });
}

void MovieFileWriter::append(const SampleBufferRef& coded) {
    if (!movie_) return;
    auto written = movie_->append(coded->mediaType() == MediaType::Video ? videoTrack_ : audioTrack_, coded);
    tellSize();
    if (written) {
        hasSamples_ = true;
        return;
    }
    failure_ = written.error();
    movie_.reset(); // closes the file, which plays up to here
    endWithError(failure_);
}

// Given by whoever comes first: the closed file, or the end of our patience.
struct MovieFileWriter::Answer {
    void give(const Result<void>& result) {
        if (!isGiven.exchange(true)) handler(result);
    }
    const CompletionHandler handler;
    std::atomic<bool> isGiven{false};
};

void MovieFileWriter::closeOutput(CompletionHandler closed) {
    auto answer = std::make_shared<Answer>(std::move(closed));
    onOutput([answer](MovieFileWriter& self) { answer->give(self.finish()); });
    waitFor(answer);
}

void MovieFileWriter::waitFor(const std::shared_ptr<Answer>& closed) {
    if (closed->isGiven) return;
    if (isStuck()) return closed->give(diskError(EIO, url_.toLocalFile()));
    queue_.after(std::chrono::milliseconds(500), [self = refOf(this), closed] { self->waitFor(closed); });
}

Result<void> MovieFileWriter::finish() {
    if (!movie_) return failure_;
    auto finished = movie_->finish([self = refOf(this)](const Error& error) {
        velaLog(LogRecording, 2, error.localizedDescription());
        self->tellDelegate([error](auto& delegate, auto& writer) { delegate.writerDidFinishWithError(writer, error); });
    });
    tellSize();
    movie_.reset();
    if (!hasSamples_) QFile::remove(url_.toLocalFile()); // stopped before it had begun
    if (!finished) failure_ = finished.error();
    return finished;
}

void MovieFileWriter::tellSize() {
    const int64_t size = movie_->bytesWritten();
    if (std::exchange(toldSize_, size) == size) return;
    tellDelegate([size](auto& delegate, auto& writer) { delegate.writerDidWriteBytes(writer, size); });
}

NMMOAVFoundationURLWriter::NMMOAVFoundationURLWriter(const QUrl& url)
    : MovieFileWriter(QStringLiteral("NMMOAVFoundationURLWriter"), url, [&] {
          const auto container = MovieWriter::containerForPath(url.toLocalFile());
          return container == MovieWriter::Container::Flv ? MovieWriter::Container::QuickTime : container;
      }()) {}

Result<Ref<NMMOAVFoundationURLWriter>> NMMOAVFoundationURLWriter::create(const QUrl& url) {
    return createFor<NMMOAVFoundationURLWriter>(url);
}

NMMOFLVWriter::NMMOFLVWriter(const QUrl& url)
    : MovieFileWriter(QStringLiteral("NMMOFLVWriter"), url, MovieWriter::Container::Flv) {}

Result<Ref<NMMOFLVWriter>> NMMOFLVWriter::create(const QUrl& url) {
    return createFor<NMMOFLVWriter>(url);
}

} // namespace vela
