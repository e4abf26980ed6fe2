#pragma once

#include <QString>
#include <utility>

namespace vela {

// An open file that closes itself. `open` is tried first and judged by the caller: below 0 there is none, and errno
// tells why.
class FileDescriptor {
public:
    explicit FileDescriptor(int number) : number_(number) {}
    ~FileDescriptor() { close(); }
    FileDescriptor(const FileDescriptor&) = delete;
    FileDescriptor& operator=(const FileDescriptor&) = delete;

    operator int() const { return number_; }
    // For somebody else to close.
    int release() { return std::exchange(number_, -1); }
    // False when the system reports a late fault of writing.
    bool close();
    // Writes everything, however many turns it takes. False with errno set.
    bool write(const char* bytes, qint64 count);

private:
    int number_;
};

// Writes a file or folder through to the disk. Some file systems refuse this for folders; they need no help.
void synchronizeItem(const char* path);

// Keeps other processes, and other locks in this one, from changing what lies in a folder by agreement. A process that
// was stopped while it held the lock keeps nobody waiting for more than two seconds.
class FolderLock {
public:
    explicit FolderLock(const QString& folder);

private:
    FileDescriptor folder_;
};

} // namespace vela
