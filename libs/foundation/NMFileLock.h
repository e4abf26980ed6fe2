#pragma once

#include <QString>

namespace vela {

// An advisory lock on a whole existing file, so that processes, and threads of one process, take turns with it. Waits
// in the constructor until the lock is held, and lets go in the destructor. For a file that cannot be opened there is
// no lock, and all calls do nothing. One thread must not make a second lock for the same file: it would wait for
// itself. Only tests call this.
class NMFileLock {
public:
    explicit NMFileLock(const QString& path);
    ~NMFileLock();
    NMFileLock(const NMFileLock&) = delete;
    NMFileLock& operator=(const NMFileLock&) = delete;

    void lock();
    // Never waits. Answers whether the lock is held now.
    bool tryLock();
    void unlock();
    QString path() const { return path_; }

private:
    int fd_;
    bool locked_ = false;
    QString path_;
};

} // namespace vela
