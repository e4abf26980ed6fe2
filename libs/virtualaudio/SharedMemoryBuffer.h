#pragma once

#include <QByteArray>
#include <memory>

namespace vela {

class FileDescriptor;

// The name under which the system knows an object that one user's processes share; each user has their own. Programs
// that run side by side are set apart by a text in VELA_SHARED_OBJECTS, which is put before.
QByteArray sharedObjectName(const QByteArray& name);

// Says on standard error which call of the system failed and why. Answers errno.
int reportSystemError(const char* call);

// Named memory that several processes share. It is read and written through its descriptor: who has it mapped would be
// killed as soon as another process cuts it short. Copies are the same memory.
class SharedMemoryBuffer {
public:
    SharedMemoryBuffer() = default;
    explicit operator bool() const { return descriptor_ != nullptr; }

    // As it is now; others may change it.
    size_t size() const;
    // False when not all of it is there.
    bool read(size_t offset, void* into, size_t bytes) const;
    bool write(size_t offset, const void* from, size_t bytes) const;
    int descriptor() const;

private:
    friend int createSharedMemoryBuffer_POSIX(SharedMemoryBuffer&, size_t, const QByteArray&);
    friend int findSharedMemoryBuffer(SharedMemoryBuffer&, const QByteArray&);
    std::shared_ptr<FileDescriptor> descriptor_;
};

// Answer 0 or the system's error number. The memory is the user's alone; what another has put there is refused.

// Makes it anew, filled with zeros; an object of that name makes way.
int createSharedMemoryBuffer_POSIX(SharedMemoryBuffer& buffer, size_t size, const QByteArray& name);
int getSharedMemoryBuffer_POSIX(SharedMemoryBuffer& buffer, const QByteArray& name);
// Opens memory that need not be there: nothing is said when it is not.
int findSharedMemoryBuffer(SharedMemoryBuffer& buffer, const QByteArray& name);
// Only the name goes; those who have the memory open keep it.
int destroySharedMemoryBuffer_POSIX(const QByteArray& name);

} // namespace vela
