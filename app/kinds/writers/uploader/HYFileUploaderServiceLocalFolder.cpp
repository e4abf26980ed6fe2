#include "app/kinds/writers/uploader/HYFileUploaderServiceLocalFolder.h"

#include "app/base/files/PackageMedia.h"
#include "app/core/outputs/dispatch/OpenWriter.h"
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

void HYFileUploaderServiceLocalFolder::setup() {
    folderToken_ = folderPath.observe(this, [this](const QString&) { followFolder(); });
    followFolder();
    HYFileUploaderService::setup();
}

void HYFileUploaderServiceLocalFolder::followFolder() {
    const auto folder = FolderState::of(pathWithoutTilde(folderPath));
    folder_ = folder;
    looksToken_ = folder->bytesAvailable.observe(this, [this, before = folder->obstacle()](int64_t) mutable {
        if (const int now = folder_->obstacle(); std::exchange(before, now) != now) revise();
    });
}

// A disk that does not answer may only have to wake up.
bool HYFileUploaderServiceLocalFolder::isReady() const {
    const int obstacle = folder_->obstacle();
    return isSetUp() && (obstacle == 0 || obstacle == ETIMEDOUT);
}

void HYFileUploaderServiceLocalFolder::findDestination(const std::function<void(const Error&)>& then) const {
    findFreePlace(pathWithoutTilde(folderPath) + "/file", false, Seconds(5),
                  [then](const Result<QString>& place) { then(place.error()); });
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

bool HYFileUploaderServiceLocalFolder::beginUpload(const Granted<QString>& granted) {
    const QString path = *granted;
    const QString folder = pathWithoutTilde(folderPath), target = QDir(folder).filePath(QFileInfo(path).fileName());
    const auto ended = duringThisUpload([this, path](const Error& error, const QString& copy) {
        error ? cancelUploadWithError(error) : didCopy(path, copy);
    });
    // Who quits waits until half a copy is gone: nobody would find it later, as its name is hidden.
    Queue::global().async([=, upload = presentUpload(), isCopying = copyFile(), open = std::make_shared<OpenWriter>()] {
        const bool wasCopied = isCopying && QFileInfo::exists(target) && isCopyOf(target, path);
        if (wasCopied || isSameItem(path, target)) return Queue::main().async([=] { ended(Error(), path); });
        // What is moved on one disk only gets another name: what is recorded meanwhile needs the room, and the disk.
        const bool hasName = !isCopying && linkItem(path, target);
        const auto copied =
            hasName ? Result<void>() : copyItem(path, target, [&](qint64) { return !upload.expired(); });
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
