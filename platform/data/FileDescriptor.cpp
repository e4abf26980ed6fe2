#include "platform/data/FileDescriptor.h"

#include <QFile>
#include <cerrno>
#include <chrono>
#include <fcntl.h>
#include <sys/file.h>
#include <thread>
#include <unistd.h>

namespace vela {

bool FileDescriptor::close() {
    return number_ < 0 || ::close(std::exchange(number_, -1)) == 0;
}

bool FileDescriptor::write(const char* bytes, qint64 count) {
    while (count > 0) {
        const ssize_t written = ::write(number_, bytes, size_t(count));
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) return false;
        bytes += written;
        count -= written;
    }
    return true;
}

void synchronizeItem(const char* path) {
    FileDescriptor item(::open(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    if (item >= 0) ::fsync(item);
}

FolderLock::FolderLock(const QString& folder)
    : folder_(::open(QFile::encodeName(folder).constData(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)) {
    using namespace std::chrono_literals;
    for (int tries = 0; folder_ >= 0 && ::flock(folder_, LOCK_EX | LOCK_NB) != 0 && tries < 2000; ++tries)
        std::this_thread::sleep_for(1ms);
}

} // namespace vela
