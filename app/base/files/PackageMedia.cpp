#include "app/base/files/PackageMedia.h"

#include "platform/data/FileDescriptor.h"
#include "platform/threads/Log.h"

#include <QDateTime>
#include <QDir>
#include <QFileInfo>
#include <QUuid>
#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

namespace vela {

// Patient, as nobody waits for it: what is on a slow disk is not lost.
constexpr Seconds longPatience(10);

FilePresence presenceOfCopy(const QString& path, Seconds patience, const std::function<void(FilePresence)>& late) {
    const auto look = [path] {
        const QFileInfo file(path);
        const bool isOwn = file.isFile() && !file.isSymLink() && !QFileInfo(file.path()).isSymLink();
        return isOwn && file.isReadable() ? FilePresence::There : FilePresence::Missing;
    };
    return lookAtFile(path, patience, look, late).value_or(FilePresence::Silent);
}

QString mediaFolderInPackage(const QString& package) {
    return QDir::cleanPath(package + "/Files");
}

QString pathInPackage(const QString& package, const QString& name) {
    return mediaFolderInPackage(package) + '/' + name;
}

QString copyInPackage(const QString& package, const QString& name) {
    const QString path = package.isEmpty() ? QString() : pathInPackage(package, name);
    return presenceOfCopy(path, longPatience) == FilePresence::There ? path : QString();
}

bool isCopyOf(const QString& copy, const QString& original) {
    const QFileInfo one(copy), other(original);
    return one.size() == other.size() && std::abs(one.lastModified().msecsTo(other.lastModified())) <= 2000;
}

static bool isThere(const QString& path) {
    return presenceOfFile(path, longPatience) == FilePresence::There;
}

// Empty also when that is an older one than the original of a medium that has no copy yet.
static QString copyInPackage(const QString& package, const PackageMedium& medium) {
    const QString copy = copyInPackage(package, medium.name);
    const bool mayBeOlder = !copy.isEmpty() && medium.path.isEmpty() && isThere(medium.original);
    return mayBeOlder && !isCopyOf(copy, medium.original) ? QString() : copy;
}

// As the package's folder has it, whatever was allowed for the original.
static void giveUsualMode(const QString& path) {
    struct stat folder, file;
    if (::stat(QFile::encodeName(QFileInfo(path).path()).constData(), &folder) != 0) return;
    if (::lstat(QFile::encodeName(path).constData(), &file) != 0 || !S_ISREG(file.st_mode)) return;
    const mode_t usual = (file.st_mode | (folder.st_mode & 0666)) & 07777;
    if (usual != (file.st_mode & 07777)) ::chmod(QFile::encodeName(path).constData(), usual);
}

static int openFolder(const QString& folder) {
    return ::open(QFile::encodeName(folder).constData(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
}

Result<void> copyMedium(const QString& from, const QString& to, const CopyProgress& progress) {
    const QString folder = QFileInfo(to).path();
    if (!QFileInfo(folder).isDir() && !QDir().mkdir(folder)) return posixError(errno, folder);
    const FileDescriptor inUse(openFolder(folder));
    ::flock(inUse, LOCK_SH);
    const auto copied = copyItem(from, to, progress);
    if (copied) giveUsualMode(to);
    return copied;
}

// Copies of other computers may not be seen by their lock, but by when they were written to.
void removeAbandonedParts(const QString& package) {
    constexpr int longest = 3600; // seconds without a write
    const QDir folder(mediaFolderInPackage(package));
    const FileDescriptor lock(openFolder(folder.path()));
    if (::flock(lock, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) return;
    for (const QFileInfo& file : folder.entryInfoList({".*"}, QDir::Files | QDir::Hidden))
        if (!QUuid(file.fileName().mid(1)).isNull() &&
            file.lastModified().secsTo(QDateTime::currentDateTime()) > longest)
            (void)removeItem(file.filePath());
}

Result<QStringList> placeMedia(QList<PackageMedium>& media, const QString& freshPackage, const QString& formerPackage,
                               bool formerStays, MediaProgress& progress) {
    QStringList lost, lostNames;
    const auto lose = [&](const PackageMedium& medium) {
        lost.append(medium.filename);
        lostNames.append(medium.name);
    };
    const QString folder = mediaFolderInPackage(freshPackage);
    if (!media.isEmpty() && !QDir().mkpath(folder)) return posixError(errno ? errno : EACCES, folder);

    QList<std::pair<QString, const PackageMedium*>> copies; // with where they come from
    for (const PackageMedium& medium : std::as_const(media)) {
        const QString to = folder + '/' + medium.name;
        const bool isInPackage = medium.path == pathInPackage(formerPackage, medium.name);
        if (formerStays && isInPackage) { // also while it can't be read
            giveUsualMode(medium.path);
            continue;
        }
        const QString kept = copyInPackage(formerPackage, medium);
        // Asked first: the working copy may lie on a volume that does not answer.
        const bool usesKept = isInPackage && !kept.isEmpty();
        const QString copy =
            usesKept || presenceOfCopy(medium.path, longPatience) != FilePresence::There ? kept : medium.path;
        if (formerStays && !copy.isEmpty() && copy == kept) continue;
        if (!copy.isEmpty() && linkItem(copy, to)) {
            giveUsualMode(to);
        } else if (!copy.isEmpty() || isThere(medium.original)) {
            copies.append({copy.isEmpty() ? medium.original : copy, &medium});
            progress.total += QFileInfo(copies.last().first).size();
        } else {
            lose(medium);
            velaLog(LogSaving, 2, QStringLiteral("The medium %1 is gone: %2").arg(medium.name, medium.path));
        }
    }
    for (const auto& [from, medium] : copies) {
        const qint64 before = progress.copied;
        const auto copied = copyMedium(from, folder + '/' + medium->name, [&](qint64 bytes) {
            progress.copied = before + bytes;
            return true;
        });
        if (copied) continue;
        velaLog(LogSaving, 2, QStringLiteral("Can't put %1 into the package as %2").arg(from, medium->name));
        if (!formerStays || from != medium->original) return copied.error();
        lose(*medium); // what else has changed is saved
    }
    media.removeIf([&](const PackageMedium& medium) { return lostNames.contains(medium.name); });
    return lost;
}

} // namespace vela
