#include "app/window/sourcelist/adding/HYAddMediaLargeFiles.h"

#include "app/base/files/HYFileRepository.h"
#include "app/core/show/Show.h"

#include <QStorageInfo>

namespace vela {

namespace {

constexpr qint64 harmlessBytes = 1'000'000'000;

bool canBeCloned(const QUrl& file, const QStorageInfo& target) {
    static const QByteArrayList cloningSystems{"btrfs", "xfs", "bcachefs"};
    return cloningSystems.contains(target.fileSystemType()) && QStorageInfo(file.toLocalFile()) == target;
}

} // namespace

bool HYAddMediaLargeFiles::isCopyProblematicForFiles(const QList<QUrl>& files, const QUrl& target) {
    const auto volume =
        lookAtFile(target.toLocalFile(), briefPatience, [path = target.toLocalFile()] { return QStorageInfo(path); });
    if (!volume || !volume->isValid()) return false;
    qint64 bytes = 0;
    for (const QUrl& file : files) {
        const auto toCopy = [file, volume] {
            return canBeCloned(file, *volume) ? 0 : QFileInfo(file.toLocalFile()).size();
        };
        bytes += lookAtFile(file.toLocalFile(), briefPatience, toCopy).value_or(0);
    }
    return bytes > harmlessBytes;
}

QUrl HYAddMediaLargeFiles::destinationOfCopies(const Show& show) {
    if (!show.fileURL().isEmpty()) return show.fileURL();
    const QUrl workingFolder = show.fileRepository->tempFolderURL();
    return workingFolder.isEmpty() ? QUrl::fromLocalFile(QDir::tempPath()) : workingFolder;
}

} // namespace vela
