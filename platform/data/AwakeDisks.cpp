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

// Past the system's memory, so that a film there stays there, and at another place each time, as the disk itself
// remembers what it has read.
bool readFromDisk(const QString& path, qint64 size) {
    constexpr qint64 block = 4096; // which all disks can read at once
    alignas(block) char bytes[block];
    const FileDescriptor file(
        ::open(QFile::encodeName(path).constData(), O_RDONLY | O_DIRECT | O_CLOEXEC | O_NONBLOCK));
    const uint64_t blocks = uint64_t(size + block - 1) / block;
    return ::pread(file, bytes, block, off_t(hostTime() / 1000 % blocks) * block) > 0;
}

} // namespace

void keepDisksAwake(const QStringList& files) {
    struct Largest {
        QString path;
        qint64 size = 0;
    };
    std::map<dev_t, Largest> ofDisks; // of a large one the disk remembers the least
    for (const QString& path : files) {
        const DiskFile file = lookAtFile(path, playingPatience, [path] { return lookAt(path); }).value_or(DiskFile());
        if (file.size == 0) continue;
        if (Largest& largest = ofDisks[file.disk]; file.size > largest.size) largest = {path, file.size};
    }
    for (const auto& [disk, file] : ofDisks)
        (void)lookAtFile(file.path, playingPatience, [file = file] { return readFromDisk(file.path, file.size); });
}

} // namespace vela
