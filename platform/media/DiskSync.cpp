#include "platform/media/DiskSync.h"

#include "platform/data/FileDescriptor.h"
#include "platform/threads/HostClock.h"

#include <cerrno>
#include <fcntl.h>
#include <future>
#include <unistd.h>

namespace vela {

struct DiskSync::State {
    explicit State(int number) : file(::fcntl(number, F_DUPFD_CLOEXEC, 0)) {}
    // An errno, or 0. What is no file on a disk can't be synchronized, and needn't.
    int synchronize() const { return file < 0 || ::fdatasync(file) == 0 || errno == EINVAL ? 0 : errno; }
    int write(const FilePatch& patch) const {
        const ssize_t size = patch.bytes.size();
        const ssize_t written = ::pwrite(file, patch.bytes.constData(), size_t(size), patch.offset);
        return written == size ? 0 : written < 0 ? errno : ENOSPC;
    }

    const FileDescriptor file;
    std::atomic<int> failure{0};
    std::atomic<bool> isBusy{false};
};

DiskSync::DiskSync(int file) : state_(std::make_shared<State>(file)) {}

void DiskSync::request() {
    if (state_->isBusy.exchange(true)) return;
    queue_.async([state = state_] {
        if (const int failure = state->synchronize()) state->failure = failure;
        state->isBusy = false;
    });
}

int DiskSync::takeFailure() {
    return state_->failure.exchange(0);
}

int DiskSync::finish(const FilePatch& patch, Seconds limit, std::function<void(int)> failed) {
    struct Answer {
        std::promise<int> failure;
        std::atomic<bool> isTaken{false}; // by the one who waits for it, or who has given up
    };
    const auto answer = std::make_shared<Answer>();
    auto failure = answer->failure.get_future();
    queue_.async([state = state_, answer, patch, failed = std::move(failed)] {
        int failure = state->failure.exchange(0);
        if (!failure) failure = state->synchronize();
        if (!failure && !patch.bytes.isEmpty()) {
            failure = state->write(patch);
            if (!failure) failure = state->synchronize();
        }
        if (!answer->isTaken.exchange(true))
            answer->failure.set_value(failure);
        else if (failure && failed)
            failed(failure);
    });
    const bool isLate = failure.wait_for(limit) != std::future_status::ready;
    return isLate && !answer->isTaken.exchange(true) ? 0 : failure.get();
}

} // namespace vela
