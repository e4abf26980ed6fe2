#include "libs/mediawriters/NMMOPNGWriter.h"

#include "libs/mediawriters/NewFile.h"

#include <QFile>
#include <QFileInfo>

namespace vela {

NMMOPNGWriter::NMMOPNGWriter(const QUrl& url) : QueuedWriter(QStringLiteral("NMMOPNGWriter")), url_(url) {}

QString NMMOPNGWriter::pathFor(int number) const {
    const QFileInfo file(url_.toLocalFile());
    return QStringLiteral("%1/%2-%3.png")
        .arg(file.absolutePath(), file.completeBaseName())
        .arg(number, 6, 10, QLatin1Char('0'));
}

void NMMOPNGWriter::open(CompletionHandler opened) {
    if (!videoFormatDescription()) return opened(writerError(QStringLiteral("There are no pictures to write")));
    // Tells at once whether the first picture will find its place.
    auto created = createNewFile(pathFor(1));
    if (created) QFile::remove(pathFor(1));
    opened(created);
}

void NMMOPNGWriter::take(const SampleBufferRef& sample) {
    if (failure_ || !sample->image) return;
    const QString path = pathFor(++count_);
    constexpr int quickly = 80; // the quality of a PNG file says only how long to search for a smaller one
    if (auto created = createNewFile(path); !created)
        failure_ = created.error();
    else if (!PixelBuffer::image(sample->image).save(path, "PNG", quickly))
        failure_ = writerError(QStringLiteral("Cannot write \"%1\". Is the disk full?").arg(path));
    if (failure_) return endWithError(failure_);
    bytes_ += QFileInfo(path).size();
    tellDelegate([size = bytes_](auto& delegate, auto& writer) { delegate.writerDidWriteBytes(writer, size); });
}

void NMMOPNGWriter::close(CompletionHandler closed) {
    closed(failure_ ? Result<void>(failure_) : Result<void>());
}

} // namespace vela
