#include "app/window/templates/HYUrlContentDownloader.h"

#include "app/base/shell/diagnostics/HYDiagnostics.h"
#include "libs/networking/SupportAdvice.h"
#include "platform/data/FileLooks.h"
#include "platform/threads/Queue.h"

#include <QDirIterator>

namespace vela {

namespace {

Error createContentMisseError(const QString& message, const QString& end = {}) {
    return Error::describing(
        "HYUrlContentDownloader", 0,
        message +
            "\n\nThe following steps might resolve your issue:\n1) Download the file manually to your device.\n2) Drag "
            "& drop the downloaded file again." +
            supportAdvice("\n\nIf the problem persists, contact %1" + end));
}

bool readToEnd(const QString& path) {
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) return false;
    while (!file.read(1 << 20).isEmpty()) {
    }
    return file.error() == QFile::NoError;
}

Result<void> fetch(const QString& path) {
    if (!QFileInfo::exists(path)) {
        HYDiagnostics::shared().reportErrorWithMessage("File item has no status (URLUbiquitousItemDownloadingStatus).");
        return createContentMisseError(
            "The file download could not be started at this time. Something went wrong with accessing the file url.",
            ".");
    }
    for (QDirIterator files(path, QDir::Files | QDir::Hidden | QDir::NoSymLinks, QDirIterator::Subdirectories);
         files.hasNext();)
        if (!readToEnd(files.next())) return createContentMisseError("The automatic file download failed.");
    return {};
}

} // namespace

bool HYUrlContentDownloader::isUbiquitousItem(const QUrl& url) {
    return isFarFile(url.toLocalFile());
}

void HYUrlContentDownloader::downloadUbiquitiousItem(const QUrl& url,
                                                     std::function<void(const Result<void>&)> completion) {
    Queue::global(Queue::Quality::Utility).async([=] {
        Queue::main().async([completion, result = fetch(url.toLocalFile())] { completion(result); });
    });
}

} // namespace vela
