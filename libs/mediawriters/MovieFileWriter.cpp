#include "mediawriters/MovieFileWriter.h"

#include "mediawriters/NMMOMetadata.h"
#include "mediawriters/NewFile.h"

#include <QFile>

namespace vela {

namespace {

// A disk that is so far behind holds up the encoder: better that pictures are left out than that memory runs out.
constexpr int64_t waitingLimit = 256 << 20;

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
    output_.async([self = refOf(this), opened = std::move(opened)] {
        auto begun = self->begin();
        if (!begun) self->movie_.reset();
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

void MovieFileWriter::write(const SampleBufferRef& coded) {
    const int64_t size = coded->data.size();
    const int64_t waiting = waitingBytes_ += size;
    output_.async([self = refOf(this), coded, size] {
        self->append(coded);
        self->waitingBytes_ -= size;
    });
    if (waiting > waitingLimit) output_.sync([] {});
}

void MovieFileWriter::append(const SampleBufferRef& coded) {
    if (!movie_) return;
    auto written = movie_->append(coded->mediaType() == MediaType::Video ? videoTrack_ : audioTrack_, coded);
    tellSize();
    if (written) return;
    failure_ = written.error();
    movie_.reset(); // closes the file, which plays up to here
    endWithError(failure_);
}

void MovieFileWriter::closeOutput(CompletionHandler closed) {
    output_.async([self = refOf(this), closed = std::move(closed)] { closed(self->finish()); });
}

Result<void> MovieFileWriter::finish() {
    if (!movie_) return failure_;
    auto finished = movie_->finish();
    tellSize();
    movie_.reset();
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
