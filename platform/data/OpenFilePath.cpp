#include "platform/data/OpenFilePath.h"

#include "platform/data/FileDescriptor.h"

#include <QFile>
#include <climits>
#include <fcntl.h>
#include <fstream>
#include <unistd.h>

namespace vela {

QString openFilePath(int descriptor) {
    char path[PATH_MAX];
    const QByteArray link = "/proc/self/fd/" + QByteArray::number(descriptor);
    const ssize_t length = descriptor < 0 ? -1 : ::readlink(link.constData(), path, sizeof path);
    const QString answer = length > 0 ? QFile::decodeName(QByteArray(path, length)) : QString();
    // Of a disk that has gone the system tells the path within it, which may lead anywhere.
    return answer.endsWith(QStringLiteral(" (deleted)")) || !isDiskOfOpenFileThere(descriptor) ? QString() : answer;
}

// As the system numbers it; empty when it does not tell.
static std::string mountOf(int descriptor) {
    std::ifstream about("/proc/self/fdinfo/" + std::to_string(descriptor));
    std::string word, mount;
    while (about >> word && word != "mnt_id:") {
    }
    about >> mount;
    return mount;
}

// A desktop takes a disk that was pulled out from among the folders, while the files that were open stay so.
bool isDiskOfOpenFileThere(int descriptor) {
    const std::string mount = mountOf(descriptor);
    std::ifstream mounts("/proc/self/mountinfo");
    if (mount.empty() || !mounts) return true;
    for (std::string line; std::getline(mounts, line);)
        if (line.starts_with(mount + ' ')) return true;
    // That of the root is not listed where the root is a folder of a larger system.
    static const std::string own = mountOf(FileDescriptor(::open("/", O_PATH | O_DIRECTORY | O_CLOEXEC)));
    return mount == own;
}

} // namespace vela
