#include "platform/data/Files.h"

#include "platform/data/Bundle.h"
#include "platform/data/FileDescriptor.h"
#include "platform/data/FileLooks.h"
#include "platform/data/Folders.h"
#include "platform/data/MachineStart.h"
#include "platform/data/TemporaryFiles.h"

#include <QDateTime>
#include <QDir>
#include <QDirIterator>
#include <QFile>
#include <QSet>
#include <QStorageInfo>
#include <QSysInfo>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <ctime>
#include <fcntl.h>
#include <memory>
#include <sys/quota.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/xattr.h>
#include <unistd.h>

namespace vela {

namespace {

QString folderOf(const QString& path) {
    return QFileInfo(path).absolutePath();
}

// Replacements begin with the machine, since others may work on the same volume. Then follow the process and when its
// machine was started.
QString replacementPrefix() {
    return QStringLiteral("Replacement@%1@%2@")
        .arg(QSysInfo::machineHostName(), QString::fromLatin1(QSysInfo::machineUniqueId()));
}

// Also another one on each copy of the machine.
QString shortStart() {
    return startOfMachine().left(8);
}

// Whether it lies on a disk of this machine, which others reach only through it.
bool isOnOwnDisk(const QString& folder) {
    return QByteArrayList{"ext4", "btrfs", "xfs", "vfat", "exfat", "ntfs3", "fuseblk", "tmpfs", "overlay"}.contains(
        QStorageInfo(folder).fileSystemType());
}

// What processes had half built when they were killed or the power failed. That may be a whole show, and whoever saves
// it again needs the room. Copies of a machine have its name and identifier: what another start has left may be theirs,
// unless it is old, or lies on a disk of ours and was there before we started.
void removeAbandonedReplacements(const QString& folder) {
    constexpr int longestSave = 6 * 3600; // s
    timespec sinceStart{};
    ::clock_gettime(CLOCK_BOOTTIME, &sinceStart);
    const QString prefix = replacementPrefix();
    for (const QFileInfo& item : QDir(folder).entryInfoList({prefix + u'*'}, QDir::Dirs | QDir::NoSymLinks)) {
        const QStringList process = item.fileName().mid(prefix.size()).split(u'@');
        const qint64 age = item.lastModified().secsTo(QDateTime::currentDateTime());
        const bool isAbandoned = process.value(1) == shortStart()
                                     ? ::kill(process.value(0).toInt(), 0) != 0 && errno == ESRCH
                                     : age > longestSave || (age > sinceStart.tv_sec && isOnOwnDisk(folder));
        if (isAbandoned) (void)removeItem(item.filePath());
    }
}

// Gives a new file the permissions of the one whose place it takes. Many shares refuse that to everybody, and give all
// files the same: then it may have fewer, but never more.
bool takePermissions(int file, mode_t wanted) {
    struct stat status;
    if (::fstat(file, &status) != 0) return false;
    const mode_t own = status.st_mode & 07777;
    if (own == wanted || ::fchmod(file, wanted) == 0) return true;
    return (errno == EPERM || errno == ENOTSUP) && !(own & ~wanted);
}

} // namespace

Result<void> writeFileAtomically(const QString& path, const QByteArray& data, unsigned permissions) {
    const QString linked = pathWithoutLinks(path);
    const QString target = linked.isEmpty() ? path : linked;
    struct stat existing;
    const bool exists = ::stat(QFile::encodeName(target).constData(), &existing) == 0;
    if (exists && S_ISDIR(existing.st_mode)) return posixError(EISDIR, path);

    // Beside the target, since only a rename on the same volume is atomic.
    const QString folder = folderOf(target);
    QByteArray temporary;
    int number = -1;
    do {
        temporary = QFile::encodeName(nextTemporaryPath(folder));
        number = ::open(temporary.constData(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, permissions);
    } while (number < 0 && errno == EEXIST);
    if (number < 0) return posixError(errno, path);

    FileDescriptor file(number);
    const bool isWritten = file.write(data.constData(), data.size()) &&
                           (!exists || takePermissions(file, existing.st_mode & 07777)) && ::fsync(file) == 0 &&
                           file.close() && ::rename(temporary.constData(), QFile::encodeName(target).constData()) == 0;
    if (!isWritten) {
        const Error error = posixError(errno, path);
        ::unlink(temporary.constData());
        return error;
    }
    synchronizeItem(QFile::encodeName(folder).constData());
    return {};
}

Result<QByteArray> readFile(const QString& path, qint64 limit) {
    // Without O_NONBLOCK a named pipe would hold the caller up.
    FileDescriptor file(::open(QFile::encodeName(path).constData(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    struct stat status;
    if (file < 0 || ::fstat(file, &status) != 0) return posixError(errno, path);
    if (!S_ISREG(status.st_mode)) return posixError(S_ISDIR(status.st_mode) ? EISDIR : EINVAL, path);
    if (status.st_size > limit) return posixError(EFBIG, path);

    // Reading a byte more than there should be shows whether the file grew meanwhile.
    QByteArray data(status.st_size + 1, Qt::Uninitialized);
    qint64 length = 0;
    while (true) {
        const ssize_t count = ::read(file, data.data() + length, size_t(data.size() - length));
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return posixError(errno, path);
        if (count == 0) break;
        length += count;
        if (length > limit) return posixError(EFBIG, path);
        if (length == data.size()) data.resize(std::max<qint64>(2 * length, 4096));
    }
    data.truncate(length);
    return data;
}

Result<QString> replacementFolder(const QString& path) {
    const QString common = temporaryFolderOnVolume(path);
    if (common.isEmpty()) return posixError(EACCES, path);
    removeAbandonedReplacements(common);
    const QString process = QStringLiteral("%1@%2").arg(::getpid()).arg(shortStart());
    QByteArray pattern = QFile::encodeName(common + u'/' + replacementPrefix() + process + "@XXXXXX");
    if (!::mkdtemp(pattern.data())) return posixError(errno, common);
    return QFile::decodeName(pattern);
}

namespace {

std::optional<dev_t> deviceOf(const QString& path) {
    struct stat status;
    if (::stat(QFile::encodeName(path).constData(), &status) != 0) return std::nullopt;
    return status.st_dev;
}

// The item, or the nearest folder above it that exists.
QString nearestExisting(QString path) {
    path = QDir::cleanPath(QFileInfo(path).absoluteFilePath());
    while (path != u"/" && !QFileInfo::exists(path)) path = folderOf(path);
    return path;
}

// Whether all that is made in the folder belongs to whom it belongs itself, as on shares and disks where nothing
// belongs to who writes it. Anywhere else the folder is a stranger's, who could exchange what we build there.
bool givesAllToItsOwner(const QString& folder) {
    struct stat owners, made;
    QByteArray trial = QFile::encodeName(folder + "/XXXXXX");
    if (::lstat(QFile::encodeName(folder).constData(), &owners) != 0 || !S_ISDIR(owners.st_mode) ||
        !::mkdtemp(trial.data()))
        return false;
    const bool isSame = ::lstat(trial.constData(), &made) == 0 && made.st_uid == owners.st_uid;
    ::rmdir(trial.constData());
    return isSame;
}

// Whether it hands its group or its permissions down to what is made in it, as one in which several users work. What is
// made elsewhere and moved there keeps its own, and only its maker could write it.
bool handsRightsDown(const QString& folder) {
    const QByteArray name = QFile::encodeName(folder);
    struct stat status;
    return ::stat(name.constData(), &status) == 0 &&
           ((status.st_mode & S_ISGID) || ::getxattr(name.constData(), "system.posix_acl_default", nullptr, 0) > 0);
}

} // namespace

QString temporaryFolderOnVolume(const QString& path) {
    const QString nearest = nearestExisting(path);
    const auto device = deviceOf(nearest);
    const QString name = QStringLiteral("/.%1-%2").arg(Bundle::main().identifier()).arg(::getuid());
    const QString around = folderOf(path);
    if (deviceOf(around) == device && handsRightsDown(around) && makePrivateFolder(around + name)) return around + name;
    for (const QString& folder : {temporaryFolder(), cachesFolder()})
        if (!folder.isEmpty() && deviceOf(folder) == device) return folder;

    // On another volume it is the highest folder that takes ours.
    QStringList above;
    for (QString folder = QFileInfo(nearest).isDir() ? nearest : folderOf(nearest); deviceOf(folder) == device;
         folder = folderOf(folder)) {
        above.prepend(folder);
        if (folder == u"/") break;
    }
    for (const QString& folder : above)
        if (makePrivateFolder(folder + name) || givesAllToItsOwner(folder + name)) return folder + name;
    return {};
}

bool makePrivateFolder(const QString& path) {
    const QByteArray name = QFile::encodeName(path);
    if (::mkdir(name.constData(), 0700) == 0) return true;
    struct stat status;
    return errno == EEXIST && ::lstat(name.constData(), &status) == 0 && S_ISDIR(status.st_mode) &&
           status.st_uid == ::geteuid() && ((status.st_mode & 077) == 0 || ::chmod(name.constData(), 0700) == 0);
}

bool isPlainFileName(const QString& name) {
    if (name.isEmpty() || name == u"." || name == u"..") return false;
    return std::none_of(name.begin(), name.end(),
                        [](QChar c) { return c == u'/' || c.category() == QChar::Other_Control; });
}

QString pathWithoutTilde(const QString& path) {
    return path == u"~" || path.startsWith(u"~/") ? QDir::homePath() + path.mid(1) : path;
}

QString pathWithTilde(const QString& path) {
    const QString home = QDir::homePath();
    return path == home || path.startsWith(home + u'/') ? u'~' + path.mid(home.size()) : path;
}

QString pathWithoutLinks(const QString& path) {
    const std::unique_ptr<char, void (*)(void*)> real(::realpath(QFile::encodeName(path).constData(), nullptr),
                                                      std::free);
    return real ? QFile::decodeName(real.get()) : QString();
}

bool isSameItem(const QString& one, const QString& other) {
    using Identity = std::optional<std::pair<dev_t, ino_t>>;
    const auto identityOf = [](const QString& path) {
        const auto look = [path]() -> Identity {
            struct stat status;
            if (::stat(QFile::encodeName(path).constData(), &status) != 0) return std::nullopt;
            return std::pair(status.st_dev, status.st_ino);
        };
        return lookAtFile(path, briefPatience, look);
    };
    const auto first = identityOf(one), second = identityOf(other);
    if (!first || !second) return QDir::cleanPath(one) == QDir::cleanPath(other); // on a volume that is silent
    return *first && *first == *second;
}

QStringList filesBelow(const QString& folder, const QStringList& extensions) {
    QStringList found, folders{folder};
    QSet<QString> visited;
    while (!folders.isEmpty()) {
        const QString current = folders.takeLast();
        const QString real = pathWithoutLinks(current);
        if (real.isEmpty() || visited.contains(real)) continue;
        visited.insert(real);
        for (QDirIterator entries(current, QDir::AllEntries | QDir::NoDotAndDotDot); entries.hasNext();) {
            const QFileInfo entry(entries.next());
            if (extensions.contains(entry.suffix(), Qt::CaseInsensitive))
                found.append(entry.filePath());
            else if (entry.isDir())
                folders.append(entry.filePath());
        }
    }
    found.sort();
    return found;
}

namespace {

// What the user may still write there: less than the disk has free where he or she has a quota.
qint64 bytesLeftIn(const QStorageInfo& storage) {
    constexpr qint64 block = 1024;
    const FileDescriptor root(::open(QFile::encodeName(storage.rootPath()).constData(), O_PATH | O_CLOEXEC));
    dqblk quota{};
    const bool hasQuota = ::syscall(SYS_quotactl_fd, int(root), QCMD(Q_GETQUOTA, USRQUOTA), ::geteuid(), &quota) == 0 &&
                          quota.dqb_bhardlimit > 0;
    const qint64 onDisk = storage.bytesAvailable();
    return hasQuota ? std::min(onDisk, qint64(quota.dqb_bhardlimit) * block - qint64(quota.dqb_curspace)) : onDisk;
}

} // namespace

Result<Volume> volumeOf(const QString& path) {
    const QString nearest = nearestExisting(path);
    const QStorageInfo storage(nearest);
    const auto device = deviceOf(nearest);
    if (!storage.isValid() || !device) return posixError(ENODEV, path);
    const QByteArray kind = storage.fileSystemType();
    // With no room at all where the user is at home nobody gets logged in again, and no show can be saved.
    const qint64 leftOut = deviceOf(QDir::homePath()) == device ? 128 << 20 : 0;
    return Volume{.name = storage.isRoot() ? storage.displayName() : QFileInfo(storage.rootPath()).fileName(),
                  .mountPath = storage.rootPath(),
                  .identifier = quint64(*device),
                  .totalBytes = storage.bytesTotal(),
                  .availableBytes = storage.bytesTotal() > 0 ? std::max<qint64>(bytesLeftIn(storage) - leftOut, 0) : -1,
                  .largestFile = kind == "vfat" ? std::optional((qint64(4) << 30) - 1) : std::nullopt,
                  .isReadOnly = storage.isReadOnly(),
                  .supportsCloning = QByteArrayList{"btrfs", "xfs", "bcachefs"}.contains(kind)};
}

namespace {

QByteArray attributeName(const QString& name) {
    return "user." + name.toUtf8();
}

} // namespace

Result<QByteArray> extendedAttribute(const QString& path, const QString& name) {
    const QByteArray file = QFile::encodeName(path), key = attributeName(name);
    while (true) {
        const ssize_t size = ::getxattr(file.constData(), key.constData(), nullptr, 0);
        if (size < 0) return posixError(errno, path);
        QByteArray value(size, Qt::Uninitialized);
        const ssize_t length = ::getxattr(file.constData(), key.constData(), value.data(), size_t(size));
        if (length < 0 && errno == ERANGE) continue; // it grew meanwhile
        if (length < 0) return posixError(errno, path);
        value.truncate(length);
        return value;
    }
}

Result<void> setExtendedAttribute(const QString& path, const QString& name, const QByteArray& value) {
    const int status = ::setxattr(QFile::encodeName(path).constData(), attributeName(name).constData(),
                                  value.constData(), size_t(value.size()), 0);
    return status == 0 ? Result<void>() : posixError(errno, path);
}

Result<void> removeExtendedAttribute(const QString& path, const QString& name) {
    const int status = ::removexattr(QFile::encodeName(path).constData(), attributeName(name).constData());
    return status == 0 || errno == ENODATA ? Result<void>() : posixError(errno, path);
}

} // namespace vela
