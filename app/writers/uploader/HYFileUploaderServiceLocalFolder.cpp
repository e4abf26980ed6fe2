#include "uploader/HYFileUploaderServiceLocalFolder.h"

#include "data/FileDescriptor.h"
#include "data/Files.h"
#include "threads/Log.h"
#include "threads/Queue.h"
#include "ui/Desktop.h"

#include <QDir>
#include <QFileInfo>

namespace vela {

const Fields& HYFileUploaderServiceLocalFolder::fields() const {
    static const Fields own{{.key = "folderPath", .apiKey = "folderPath", .name = "Upload Folder"},
                            {.key = "copyFile", .apiKey = "copyFile", .name = "Copy or Move"}};
    return own;
}

bool HYFileUploaderServiceLocalFolder::isReady() const {
    return !folderPath().isEmpty() && QFileInfo(pathWithoutTilde(folderPath)).isWritable();
}

QString HYFileUploaderServiceLocalFolder::summary() const {
    return (copyFile() ? "Copying to " : "Moving to ") + (folderPath().isEmpty() ? "Folder" : folderPath());
}

void HYFileUploaderServiceLocalFolder::showFolderInFinder() const {
    const QString folder = pathWithoutTilde(folderPath);
    if (!QFileInfo(folder).isDir() || !openFile(folder)) beep();
}

bool HYFileUploaderServiceLocalFolder::beginUpload(const QString& path) {
    if (!isReady()) {
        velaLog(LogGeneral, 1, QStringLiteral("Uploader is not ready."));
        return false;
    }
    const QString folder = pathWithoutTilde(folderPath), target = QDir(folder).filePath(QFileInfo(path).fileName());
    const auto ended = duringThisUpload([this, path](const Error& error) {
        if (error) return cancelUploadWithError(error);
        didCopy(path);
    });
    Queue::global().async([=, upload = presentUpload()] {
        const auto copied = copyItem(path, target, [&](qint64) { return !upload.expired(); });
        if (copied)
            for (const QString& item : {target, folder}) synchronizeItem(QFile::encodeName(item));
        if (copied && upload.expired()) (void)removeItem(target);
        Queue::main().async([ended, error = copied.error()] { ended(error); });
    });
    return true;
}

// From here on a stop comes too late.
void HYFileUploaderServiceLocalFolder::didCopy(const QString& path) {
    fractionCompleted = 1;
    if (!copyFile()) Queue::global().async([path] { (void)removeItem(path); });
    finishedUpload();
}

} // namespace vela
