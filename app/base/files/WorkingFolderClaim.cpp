#include "app/base/files/WorkingFolderClaim.h"

#include "platform/data/Files.h"

#include <QDir>
#include <QUuid>
#include <fcntl.h>
#include <sys/file.h>

namespace vela {

// A lock may not be seen from another machine that shares the volume. Some machines get another name with each network:
// the program stays with the one that it found, or would not know its own marks again.
static QString markIn(const QString& folder) {
    static const QString machine = QSysInfo::machineHostName();
    return folder + QStringLiteral("/.claimed-on-") + machine;
}

static int openFolder(const QString& folder) {
    return ::open(QFile::encodeName(folder).constData(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
}

static bool tryLock(const FileDescriptor& folder) {
    return ::flock(folder, LOCK_EX | LOCK_NB) == 0;
}

// Marked only once it is locked; a folder without the mark is never removed. What the mark says stays: the show that is
// opened from a recovery copy may end before it has one of its own.
WorkingFolderClaim::WorkingFolderClaim(const QString& folder) : folder_(folder), lock_(openFolder(folder)) {
    if (tryLock(lock_)) QFile(markIn(folder)).open(QIODevice::Append);
}

void WorkingFolderClaim::keepFor(const QString& path) {
    const QString mark = markIn(folder_);
    if (QFile::exists(mark)) (void)writeFileAtomically(mark, QFile::encodeName(path));
}

bool WorkingFolderClaim::isClaimed(const QString& folder) {
    return !tryLock(FileDescriptor(openFolder(folder)));
}

QStringList WorkingFolderClaim::foldersOf(const QVariantMap& paths) {
    QStringList folders;
    for (const QVariant& path : paths)
        if (const QFileInfo folder(QFileInfo(path.toString()).path()); !QUuid(folder.fileName()).isNull())
            folders.append(folder.filePath());
    folders.removeDuplicates();
    return folders;
}

void WorkingFolderClaim::removeAbandonedFolders(const QString& parent) {
    for (const QString& name : QDir(parent).entryList(QDir::Dirs | QDir::NoDotAndDotDot | QDir::NoSymLinks)) {
        const QString folder = parent + '/' + name;
        const auto owner = readFile(markIn(folder));
        if (!owner || (!owner->isEmpty() && QFile::exists(QFile::decodeName(*owner)))) continue;
        if (const FileDescriptor lock(openFolder(folder)); tryLock(lock)) (void)removeItem(folder); // or next time
    }
}

} // namespace vela
