#include "libs/mediawriters/MovieFileWriter.h"

#include "libs/foundation/Paths.h"
#include "libs/mediawriters/NMMOMetadata.h"
#include "libs/mediawriters/NewFile.h"
#include "platform/data/FileDescriptor.h"
#include "platform/data/Files.h"
#include "platform/media/DiskError.h"
#include "platform/object/Try.h"
#include "platform/threads/Log.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <cerrno>
#include <thread>
#include <unistd.h>

namespace vela {

namespace {

// A disk that is so far behind holds up the encoder: better that pictures are left out than that memory runs out.
constexpr int64_t waitingLimit = 256 << 20;
constexpr auto betweenLooks = std::chrono::seconds(2);

// For pictures that wait for the encoder. It takes its own memory during its first second, and is slow until it has it.
int64_t reserveBytes() {
    const int64_t all = int64_t(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE);
    return std::clamp<int64_t>(all / 16, 256 << 20, int64_t(1536) << 20);
}

template <typename Writer> Result<Ref<Writer>> createFor(const QUrl& url) {
    if (!url.isLocalFile() || url.fileName().isEmpty())
        return writerError(QStringLiteral("A recording needs the name of a file on this computer"));
    return make<Writer>(url);
}

} // namespace

MovieFileWriter::MovieFileWriter(const QString& name, const QUrl& url, MovieWriter::Container container)
    : EncodingWriter(name), url_(url), container_(container), output_(name + QStringLiteral(".output")) {}
MovieFileWriter::~MovieFileWriter() = default;

QUrl MovieFileWriter::URL() const {
    std::lock_guard lock(placeMutex_);
    return place_.isEmpty() ? url_ : place_;
}

// Given by whoever comes first: the disk, or the end of our patience.
struct MovieFileWriter::Answer {
    bool give(const Result<void>& result) {
        const bool isFirst = !isGiven.exchange(true);
        if (isFirst) handler(result);
        return isFirst;
    }
    const CompletionHandler handler;
    std::atomic<bool> isGiven{false};
};

void MovieFileWriter::openOutput(CompletionHandler opened) {
    // Nobody waits for a recording, so a machine that is busy for a moment costs no picture.
    reserveMemory(reserveBytes(), 60);
    const auto answer = std::make_shared<Answer>(std::move(opened));
    onOutput([answer](MovieFileWriter& self) {
        auto begun = self.begin();
        if (!begun) self.movie_.reset();
        if (!answer->give(begun)) self.finish([](const Result<void>&) {}); // nobody wants that file any more
    });
    waitFor(answer);
}

Result<void> MovieFileWriter::begin() {
    movie_ = std::make_unique<MovieWriter>(container_);
    for (auto [format, track] : {std::pair(codedVideoFormat(), &videoTrack_), {codedAudioFormat(), &audioTrack_}}) {
        if (!format) continue;
        TRY(*track, movie_->addTrack(format));
    }
    if (auto metadata = std::dynamic_pointer_cast<NMMOMetadata>(this->metadata())) {
        QVariantMap texts = metadata->texts();
        if (texts.contains(QStringLiteral("comments")))
            texts[QStringLiteral("comment")] = texts.take(QStringLiteral("comments"));
        movie_->setMetadata(texts);
    }
    const QString path = url_.toLocalFile();
    if (const auto volume = volumeOf(path); volume && volume->largestFile)
        largestSize_ = std::min<int64_t>(largestSize_, *volume->largestFile - waitingLimit);
    TRY(createNewFile(path));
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
    const double time = coded->presentationTime().seconds();
    waitingBytes_ += size;
    givenUntil_ = time;
    tellWaiting();
    onOutput([coded, size, time](MovieFileWriter& self) {
        self.append(coded);
        self.waitingBytes_ -= size;
        self.writtenUntil_ = time;
        self.tellWaiting();
    });
}

void MovieFileWriter::tellWaiting() {
    statistics_.set(secondsWaitingForDisk, qint64(std::max(0.0, givenUntil_ - writtenUntil_)));
}

void MovieFileWriter::append(const SampleBufferRef& coded) {
    if (!movie_) return;
    auto written = movie_->append(coded->mediaType() == MediaType::Video ? videoTrack_ : audioTrack_, coded);
    tellSize();
    if (written) {
        hasSamples_ = true;
        return checkPlace();
    }
    failure_ = written.error();
    movie_.reset(); // closes the file, which plays up to here
    endWithError(failure_);
}

void MovieFileWriter::checkPlace() {
    if (Clock::now() - checkedPlace_ < betweenLooks) return;
    checkedPlace_ = Clock::now();
    if (!movie_->isDiskThere()) return endWithError(diskError(ENODEV, url_.toLocalFile()));
    // Before the disk refuses more: what still waits would be lost.
    if (lacksRoom()) return askForNextFile(diskError(ENOSPC, url_.toLocalFile()));
    if (movie_->bytesWritten() + waitingBytes_ > largestSize_)
        return askForNextFile(diskError(EFBIG, url_.toLocalFile()));
    const QString path = url_.toLocalFile(), now = movie_->path();
    if (now == path || URL() != url_) return;
    const QFileInfo file(path);
    const QString again = file.path() + '/' + file.completeBaseName() + " (restored)." + file.suffix();
    {
        std::lock_guard lock(placeMutex_);
        place_ = now.isEmpty() ? QUrl::fromLocalFile(uniquePath(again, " ", 2)) : QUrl::fromLocalFile(now);
    }
    askForNextFile(
        Error::describing(WriterErrorDomain, FileGone,
                          QStringLiteral("The file \"%1\" was %2 while it was recorded.")
                              .arg(file.fileName(), now.isEmpty() ? "deleted" : "moved"),
                          QStringLiteral("The recording goes on in a new file. What was recorded until then is "
                                         "in \"%1\".")
                              .arg(URL().toLocalFile())));
}

// This one takes all that comes until it is finished, so that nothing is missing between both.
void MovieFileWriter::askForNextFile(const Error& reason) {
    checkedPlace_ = Clock::time_point::max(); // once is enough
    tellDelegate([reason](auto& delegate, auto& writer) { delegate.writerDidFinishWithError(writer, reason); });
}

// Several recordings may fill one disk: until all of them have looked and are closed, up to twice as much is written as
// since the last look. What another program has taken at once tells nothing.
bool MovieFileWriter::lacksRoom() {
    const auto volume = volumeOf(url_.toLocalFile());
    if (!volume || volume->availableBytes < 0) return false;
    const int64_t room = volume->availableBytes, used = std::max<int64_t>(std::exchange(room_, room) - room, 0);
    return room - std::min<int64_t>(2 * used, waitingLimit) - waitingBytes_ < leastRoom_;
}

// The system keeps a deleted file for as long as it is open. To write a long one again takes a while, and the recording
// counts as open until then: its file isn't there, and the program must not end.
void MovieFileWriter::writeAgain(int deletedFile, CompletionHandler written) {
    Queue::global(Queue::Quality::Utility).async([deletedFile, path = URL().toLocalFile(), written] {
        const FileDescriptor file(deletedFile);
        QDir().mkpath(QFileInfo(path).path());
        const auto copied = copyItem(QStringLiteral("/proc/self/fd/%1").arg(int(file)), path);
        if (!copied) velaLog(LogRecording, 1, "A deleted recording is lost: " + copied.error().localizedDescription());
        written(copied);
    });
}

void MovieFileWriter::closeOutput(CompletionHandler closed) {
    auto answer = std::make_shared<Answer>(std::move(closed));
    onOutput([answer](MovieFileWriter& self) {
        self.finish([answer](const Result<void>& result) { answer->give(result); });
    });
    waitFor(answer);
}

void MovieFileWriter::waitFor(const std::shared_ptr<Answer>& answer) {
    if (answer->isGiven) return;
    if (isStuck()) return void(answer->give(diskError(EIO, url_.toLocalFile())));
    queue_.after(std::chrono::milliseconds(500), [self = refOf(this), answer] { self->waitFor(answer); });
}

void MovieFileWriter::finish(const CompletionHandler& closed) {
    if (!movie_) return closed(failure_);
    const int deletedFile = hasSamples_ && movie_->path().isEmpty() ? movie_->openAgain() : -1;
    // The handler keeps whoever ran the writer, and is to hear what a slow disk loses later.
    auto finished = movie_->finish([self = refOf(this), closed](const Error& error) {
        velaLog(LogRecording, 2, error.localizedDescription());
        self->tellDelegate(
            [error, closed](auto& delegate, auto& writer) { delegate.writerDidFinishWithError(writer, error); });
    });
    tellSize();
    movie_.reset();
    if (!hasSamples_) QFile::remove(url_.toLocalFile()); // stopped before it had begun
    if (!finished) failure_ = finished.error();
    if (deletedFile < 0) return closed(finished);
    writeAgain(deletedFile, [closed, finished](const Result<void>& written) { closed(finished ? written : finished); });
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

Result<Ref<NMMOAVFoundationURLWriter>> NMMOAVFoundationURLWriter::create(const Granted<QUrl>& url) {
    return createFor<NMMOAVFoundationURLWriter>(*url);
}

NMMOFLVWriter::NMMOFLVWriter(const QUrl& url)
    : MovieFileWriter(QStringLiteral("NMMOFLVWriter"), url, MovieWriter::Container::Flv) {}

Result<Ref<NMMOFLVWriter>> NMMOFLVWriter::create(const QUrl& url) {
    return createFor<NMMOFLVWriter>(url);
}

} // namespace vela
