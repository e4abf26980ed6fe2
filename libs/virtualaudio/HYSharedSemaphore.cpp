#include "libs/virtualaudio/HYSharedSemaphore.h"

#include "libs/virtualaudio/SharedMemoryBuffer.h"

#include <atomic>
#include <cerrno>
#include <fcntl.h>
#include <semaphore.h>
#include <sys/stat.h>

namespace vela {

namespace {

constexpr mode_t Mode = 0600;

std::atomic<int32_t> HYSharedSemaphoreClientCounter{0};

// An open semaphore that closes itself.
class Semaphore {
public:
    // Says nothing of the error that is expected.
    explicit Semaphore(const QByteArray& name, int expectedError = 0)
        : semaphore_(sem_open(sharedObjectName(name).constData(), 0)) {
        if (!*this) error_ = errno == expectedError ? expectedError : reportSystemError("sem_open");
    }
    ~Semaphore() {
        if (*this && sem_close(semaphore_) != 0) reportSystemError("sem_close");
    }
    Semaphore(const Semaphore&) = delete;
    Semaphore& operator=(const Semaphore&) = delete;

    explicit operator bool() const { return semaphore_ != SEM_FAILED; }
    operator sem_t*() const { return semaphore_; }
    int error() const { return error_; }

private:
    sem_t* const semaphore_;
    int error_ = 0;
};

} // namespace

void HYSharedSemaphoreCreate(const QByteArray& name) {
    ++HYSharedSemaphoreClientCounter;
    const QByteArray path = sharedObjectName(name);
    sem_t* semaphore = sem_open(path.constData(), O_CREAT | O_EXCL, Mode, 1);
    if (semaphore == SEM_FAILED) {
        if (errno != EEXIST) reportSystemError("sem_open");
        return;
    }
    chmod(("/dev/shm/sem." + path).constData(), Mode); // whatever the process masks
    sem_close(semaphore);
}

int HYSharedSemaphoreWait(const QByteArray& name) {
    const Semaphore semaphore(name);
    if (!semaphore) return semaphore.error();
    while (sem_wait(semaphore) != 0)
        if (errno != EINTR) return reportSystemError("sem_wait");
    return 0;
}

int HYSharedSemaphorePost(const QByteArray& name) {
    const Semaphore semaphore(name);
    if (!semaphore) return semaphore.error();
    return sem_post(semaphore) == 0 ? 0 : reportSystemError("sem_post");
}

void HYSharedSemaphoreDestroy(const QByteArray& name) {
    if (--HYSharedSemaphoreClientCounter != 0) return;
    const Semaphore semaphore(name);
    if (semaphore && sem_unlink(sharedObjectName(name).constData()) != 0) reportSystemError("sem_unlink");
}

int HYSharedSemaphoreReset(const QByteArray& name) {
    const Semaphore semaphore(name, ENOENT);
    if (!semaphore) return semaphore.error();
    const int taken = sem_trywait(semaphore);
    if (taken != 0 && errno != EAGAIN) return reportSystemError("sem_trywait");
    HYSharedSemaphoreClientCounter = 0;
    return sem_post(semaphore) == 0 ? taken : reportSystemError("sem_post");
}

} // namespace vela
