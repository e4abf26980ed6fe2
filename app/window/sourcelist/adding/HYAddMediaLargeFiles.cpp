#include "app/window/sourcelist/adding/HYAddMediaLargeFiles.h"

#include "app/base/files/HYFileRepository.h"
#include "app/core/show/Show.h"

#include <QStorageInfo>
#include <algorithm>

namespace vela {

namespace {

constexpr qint64 harmlessBytes = 1'000'000'000;

bool canBeCloned(const QString& file, const QStorageInfo& target) {
    static const QByteArrayList cloningSystems{"btrfs", "xfs", "bcachefs"};
    return cloningSystems.contains(target.fileSystemType()) && QStorageInfo(file) == target;
}

} // namespace

bool HYAddMediaLargeFiles::isCopyProblematicForFiles(const QList<QUrl>& files, const QUrl& target,
                                                     const std::function<void(bool)>& late) {
    QStringList paths;
    for (const QUrl& file : files) paths += file.toLocalFile();
    const auto look = [paths, path = target.toLocalFile()] {
        const QStorageInfo volume(path);
        if (!volume.isValid()) return false;
        qint64 bytes = 0;
        return std::ranges::any_of(paths, [&](const QString& file) {
            if (!canBeCloned(file, volume)) bytes += QFileInfo(file).size();
            return bytes > harmlessBytes; // the rest may take longer than somebody waits
        });
    };
    // One look for all of them: a disk that has to wake up would take its time for each.
    const auto far = std::find_if(paths.cbegin(), paths.cend(), isFarFile);
    return lookAtFile(far == paths.cend() ? target.toLocalFile() : *far, briefPatience, look, late).value_or(false);
}

QUrl HYAddMediaLargeFiles::destinationOfCopies(const Show& show) {
    if (!show.fileURL().isEmpty()) return show.fileURL();
    const QUrl workingFolder = show.fileRepository->tempFolderURL();
    return workingFolder.isEmpty() ? QUrl::fromLocalFile(QDir::tempPath()) : workingFolder;
}

} // namespace vela
