#include "app/base/shell/packages/RemoteResourcesJob.h"

#include "platform/data/Files.h"
#include "platform/object/Try.h"

#include <QCryptographicHash>
#include <QDir>
#include <QFile>
#include <QFileInfo>

namespace vela {

RemoteResourcesJob::RemoteResourcesJob(const Ref<NMRemoteResourcesPackage>& package, Completion completion)
    : package(package), completion_(std::move(completion)) {}

void RemoteResourcesJob::setup() {
    queue_.async([self = refOf(this)] {
        const QString target = self->package->installedPaths().first();
        QDir().mkpath(QFileInfo(target).path());
        auto folder = replacementFolder(target);
        if (!folder) return self->end(folder.error());
        self->folder_ = *folder;
        self->downloadNext();
    });
}

void RemoteResourcesJob::cancel() {
    queue_.async([self = refOf(this)] {
        self->isCancelled_ = true;
        self->task_.cancel();
    });
}

void RemoteResourcesJob::downloadNext() {
    if (isCancelled_) return end(Error::describing(UrlErrorDomain, UrlErrorCancelled, "The download was cancelled."));
    if (next_ == package->files.size()) {
        auto installed = install();
        if (installed) report(package->size() + 1);
        return end(installed.error());
    }
    const auto& file = package->files[next_];
    QDir().mkpath(QFileInfo(folder_ + "/" + file.path).path());
    task_ = downloadFile(
        {.url = file.url, .sizeLimit = file.size}, folder_ + "/" + file.path, queue_,
        [self = refOf(this)](const Result<HttpAnswer>& answer) { self->take(answer); },
        [self = refOf(this)](qint64 done, qint64) { self->report(self->done_ + done); });
}

void RemoteResourcesJob::take(const Result<HttpAnswer>& answer) {
    if (!answer) return end(answer.error());
    const auto& file = package->files[next_];
    QFile downloaded(folder_ + "/" + file.path);
    QCryptographicHash hash(QCryptographicHash::Sha256);
    const bool isSound =
        downloaded.open(QIODevice::ReadOnly) && hash.addData(&downloaded) && hash.result() == file.sha256;
    if (!isSound) {
        return end(Error::describing(CocoaErrorDomain, 259, // a corrupt file
                                     QStringLiteral("The downloaded file “%1” is damaged.").arg(file.path)));
    }
    done_ += file.size;
    next_++;
    downloadNext();
}

Result<void> RemoteResourcesJob::install() const {
    for (auto& item : package->installItems) {
        for (auto& destination : item.destinations) {
            const QString folder = package->replacingTokens(destination), name = QFileInfo(item.source).fileName();
            const QString copy = folder_ + "/.copy";
            TRY(copyItem(folder_ + "/" + item.source, copy));
            QDir().mkpath(folder);
            TRY(replaceItem(folder + "/" + name, copy));
        }
    }
    if (package->isTemplate()) {
        QFile::remove(package->localPath());
        QFile::link(package->installedPaths().first(), package->localPath());
    }
    return {};
}

void RemoteResourcesJob::report(qint64 done) {
    const double fraction = double(done) / double(package->size() + 1); // the last one is for installing
    Queue::main().async([self = refOf(this), fraction] { self->fractionCompleted = fraction; });
}

void RemoteResourcesJob::end(const Error& error) {
    if (!folder_.isEmpty()) (void)removeItem(folder_);
    Queue::main().async([completion = std::exchange(completion_, {}), error] { completion(error); });
}

} // namespace vela
