// What disks say when they are asked to keep a file. For one file of a test program, as it replaces the system's call.
#pragma once

#include <cerrno>
#include <condition_variable>
#include <mutex>

namespace vela::testing {

// Yes at once, unless a test says otherwise.
inline struct AllDisks {
    void set(bool busy, int reason = 0) {
        std::lock_guard lock(mutex);
        isBusy = busy, failure = reason;
        changed.notify_all();
    }
    std::mutex mutex;
    std::condition_variable changed;
    bool isBusy = false;
    int failure = 0;
} allDisks;

} // namespace vela::testing

extern "C" int fdatasync(int) {
    auto& disks = vela::testing::allDisks;
    std::unique_lock lock(disks.mutex);
    disks.changed.wait(lock, [&] { return !disks.isBusy; });
    errno = disks.failure;
    return disks.failure ? -1 : 0;
}
