#include "app/kinds/writers/uploader/HYFileUploaderServiceLocalFolder.h"

#include "app/core/show/RecordingNotification.h"
#include "platform/data/FileDescriptor.h"
#include "platform/data/FileLooks.h"
#include "platform/data/Files.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Log.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Desktop.h"

#include <QDir>
#include <QFileInfo>
#include <fcntl.h>
#include <unistd.h>

namespace vela {

// A volume on the network may tell only now that it is full, and the recording is about to be removed.
static Error errorOfWritingThrough(const QString& path) {
    const FileDescriptor file(::open(QFile::encodeName(path), O_RDONLY | O_CLOEXEC));
    return file >= 0 && (::fsync(file) == 0 || errno == EINVAL) ? Error() : posixError(errno, path);
}

const Fields& HYFileUploaderServiceLocalFolder::fields() const {
    static const Fields own{{.key = "folderPath", .apiKey = "folderPath", .name = "Upload Folder"},
                            {.key = "copyFile", .apiKey = "copyFile", .name = "Copy or Move"}};
    return own;
}

bool HYFileUploaderServiceLocalFolder::isReady() const {
    const QString folder = pathWithoutTilde(folderPath);
    const auto look = [folder] { return QFileInfo(folder).isWritable(); };
    return !folder.isEmpty() && lookAtFile(folder, briefPatience, look).value_or(false);
}

QString HYFileUploaderServiceLocalFolder::summary() const {
    return (copyFile() ? "Copying to " : "Moving to ") + (folderPath().isEmpty() ? "Folder" : folderPath());
}

Trouble HYFileUploaderServiceLocalFolder::missing() const {
    if (folderPath().isEmpty() || isReady()) return {};
    return {.text = "Nothing can be written into " + folderPath(), .weight = Trouble::Weight::Error};
}

void HYFileUploaderServiceLocalFolder::showFolderInFinder() const {
    if (!openFile(pathWithoutTilde(folderPath))) beep();
}

bool HYFileUploaderServiceLocalFolder::beginUpload(const QString& path) {
    if (!isReady()) {
        velaLog(LogGeneral, 1, QStringLiteral("Uploader is not ready."));
        return false;
    }
    const QString folder = pathWithoutTilde(folderPath), target = QDir(folder).filePath(QFileInfo(path).fileName());
    const auto ended = duringThisUpload([this, path](const Error& error, const QString& copy) {
        error ? cancelUploadWithError(error) : didCopy(path, copy);
    });
    Queue::global().async([=, upload = presentUpload()] {
        if (isSameItem(path, target)) return Queue::main().async([=] { ended(Error(), path); }); // it lies there
        const auto copied = copyItem(path, target, [&](qint64) { return !upload.expired(); });
        const Error error = copied ? errorOfWritingThrough(target) : copied.error();
        if (!error) synchronizeItem(QFile::encodeName(folder));
        if (copied && (error || upload.expired())) (void)removeItem(target);
        Queue::main().async([=] { ended(error, target); });
    });
    return true;
}

// From here on a stop comes too late.
void HYFileUploaderServiceLocalFolder::didCopy(const QString& path, const QString& target) {
    fractionCompleted = 1;
    finishedUpload();
    if (copyFile() || path == target) return;
    Queue::global().async([path] { (void)removeItem(path); });
    NotificationCenter::shared().post(
        HYRecordingDidMoveNotification, this,
        {{HYRecordingFormerURLKey, QUrl::fromLocalFile(path)}, {HYRecordingNewURLKey, QUrl::fromLocalFile(target)}});
}

} // namespace vela
