#include "libs/mediawriters/NewFile.h"

#include "platform/media/DiskError.h"

#include <QFile>
#include <cerrno>
#include <fcntl.h>
#include <unistd.h>

namespace vela {

Result<void> createNewFile(const QString& path) {
    const int file = open(QFile::encodeName(path).constData(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    if (file >= 0) {
        ::close(file);
        return {};
    }
    return diskError(errno, path);
}

} // namespace vela
