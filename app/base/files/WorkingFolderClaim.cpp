#include "app/base/files/WorkingFolderClaim.h"

#include "platform/data/EndingProcess.h"
#include "platform/data/Files.h"

#include <QDir>
#include <QUuid>
#include <algorithm>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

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

// By the system's list, with lines such as "1: FLOCK  ADVISORY  WRITE 1234 08:01:5678 0 EOF". The disk's number is not
// compared, as some file systems have another one there.
static QList<pid_t> processesThatLock(const FileDescriptor& folder) {
    struct stat there;
    if (::fstat(folder, &there) != 0) return {};
    const QByteArray place = ':' + QByteArray::number(quint64(there.st_ino));
    QList<pid_t> processes;
    const QByteArrayList locks = readFile("/proc/locks").valueOr({}).split('\n');
    for (const QByteArray& lock : locks)
        if (const QByteArrayList words = lock.simplified().split(' ');
            words.value(1) == "FLOCK" && words.value(5).endsWith(place))
            processes.append(words[4].toInt());
    return processes;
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
    const FileDescriptor lock(openFolder(folder));
    if (tryLock(lock)) return false;
    const auto processes = processesThatLock(lock);
    return processes.isEmpty() || !std::ranges::all_of(processes, isEnding);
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
