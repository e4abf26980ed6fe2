#include "platform/data/OpenFilePath.h"

#include <QFile>
#include <climits>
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

// A desktop takes a disk that was pulled out from among the folders, while the files that were open stay so.
bool isDiskOfOpenFileThere(int descriptor) {
    std::ifstream about("/proc/self/fdinfo/" + std::to_string(descriptor)), mounts("/proc/self/mountinfo");
    std::string word, mount;
    while (about >> word && word != "mnt_id:") {
    }
    if (!(about >> mount) || !mounts) return true; // a system that does not tell
    for (std::string line; std::getline(mounts, line);)
        if (line.starts_with(mount + ' ')) return true;
    return false;
}

} // namespace vela
