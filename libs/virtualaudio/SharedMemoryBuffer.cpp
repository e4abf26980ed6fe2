#include "libs/virtualaudio/SharedMemoryBuffer.h"

#include "platform/data/FileDescriptor.h"

#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

namespace vela {

QByteArray sharedObjectName(const QByteArray& name) {
    static const char* const prefix = getenv("VELA_SHARED_OBJECTS"); // asked for while the program ends, too
    return prefix + ("velaCast-" + QByteArray::number(geteuid())) + '-' + name;
}

int reportSystemError(const char* call) {
    const int error = errno;
    perror(call);
    return error;
}

size_t SharedMemoryBuffer::size() const {
    struct stat status;
    return descriptor_ && fstat(*descriptor_, &status) == 0 ? size_t(status.st_size) : 0;
}

int SharedMemoryBuffer::descriptor() const {
    return descriptor_ ? int(*descriptor_) : -1;
}

bool SharedMemoryBuffer::read(size_t offset, void* into, size_t bytes) const {
    return pread(descriptor(), into, bytes, off_t(offset)) == ssize_t(bytes);
}

bool SharedMemoryBuffer::write(size_t offset, const void* from, size_t bytes) const {
    return pwrite(descriptor(), from, bytes, off_t(offset)) == ssize_t(bytes);
}

int createSharedMemoryBuffer_POSIX(SharedMemoryBuffer& buffer, size_t size, const QByteArray& name) {
    buffer = {};
    const QByteArray path = sharedObjectName(name);
    constexpr mode_t mode = 0600;
    const int flags = O_CREAT | O_EXCL | O_RDWR;
    int number = shm_open(path.constData(), flags, mode);
    if (number < 0 && errno == EEXIST) {
        if (shm_unlink(path.constData()) != 0) reportSystemError("shm_unlink");
        number = shm_open(path.constData(), flags, mode);
    }
    if (number < 0) return reportSystemError("shm_open");
    auto descriptor = std::make_shared<FileDescriptor>(number);
    fchmod(number, mode); // whatever the process masks
    // Takes the memory now: when it ran out later, who writes to it would be killed.
    if (const int error = posix_fallocate(number, 0, off_t(size))) {
        errno = error;
        reportSystemError("posix_fallocate");
        shm_unlink(path.constData());
        return error;
    }
    buffer.descriptor_ = std::move(descriptor);
    return 0;
}

int findSharedMemoryBuffer(SharedMemoryBuffer& buffer, const QByteArray& name) {
    buffer = {};
    const int number = shm_open(sharedObjectName(name).constData(), O_RDWR, 0);
    if (number < 0) return errno == ENOENT ? ENOENT : reportSystemError("shm_open");
    auto descriptor = std::make_shared<FileDescriptor>(number);
    struct stat status;
    if (fstat(number, &status) != 0 || status.st_uid != geteuid()) return EACCES;
    buffer.descriptor_ = std::move(descriptor);
    return 0;
}

int getSharedMemoryBuffer_POSIX(SharedMemoryBuffer& buffer, const QByteArray& name) {
    const int error = findSharedMemoryBuffer(buffer, name);
    if (error != ENOENT) return error;
    errno = error;
    return reportSystemError("shm_open");
}

int destroySharedMemoryBuffer_POSIX(const QByteArray& name) {
    return shm_unlink(sharedObjectName(name).constData()) == 0 ? 0 : reportSystemError("shm_unlink");
}

} // namespace vela
