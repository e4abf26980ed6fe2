#include "platform/data/AwakeDisks.h"

#include "platform/data/FileDescriptor.h"
#include "platform/data/FileLooks.h"
#include "platform/threads/HostClock.h"

#include <QFile>
#include <fcntl.h>
#include <map>
#include <sys/stat.h>
#include <unistd.h>

namespace vela {

namespace {

struct DiskFile {
    dev_t disk = 0;
    qint64 size = 0; // 0 for what is no file
};

DiskFile lookAt(const QString& path) {
    struct stat status;
    const bool isFile = ::stat(QFile::encodeName(path).constData(), &status) == 0 && S_ISREG(status.st_mode);
    return isFile ? DiskFile{status.st_dev, status.st_size} : DiskFile();
}

// At another place each time, as the disk itself remembers what it has read.
bool readFromDisk(const QString& path, qint64 size) {
    constexpr qint64 part = 2 << 20; // the largest that the system forgets only as a whole
    const FileDescriptor file(::open(QFile::encodeName(path).constData(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    const qint64 place = qint64(hostTime() / 1000 % uint64_t((size + part - 1) / part)) * part;
    for (const int advice : {POSIX_FADV_RANDOM, POSIX_FADV_DONTNEED}) ::posix_fadvise(file, place, part, advice);
    char byte;
    return ::pread(file, &byte, 1, place) > 0;
}

} // namespace

void keepDisksAwake(const QStringList& files) {
    struct Largest {
        QString path;
        qint64 size = 0;
    };
    std::map<dev_t, Largest> ofDisks; // of a large one the least is in memory
    for (const QString& path : files) {
        const DiskFile file = lookAtFile(path, playingPatience, [path] { return lookAt(path); }).value_or(DiskFile());
        if (file.size == 0) continue;
        if (Largest& largest = ofDisks[file.disk]; file.size > largest.size) largest = {path, file.size};
    }
    for (const auto& [disk, file] : ofDisks)
        (void)lookAtFile(file.path, playingPatience, [file = file] { return readFromDisk(file.path, file.size); });
}

} // namespace vela
