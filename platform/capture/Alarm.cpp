#include "platform/capture/Alarm.h"

#include "platform/threads/HostClock.h"

#include <cerrno>
#include <poll.h>
#include <sys/eventfd.h>

namespace vela {

Alarm::Alarm() : event_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

void Alarm::ring() {
    eventfd_write(event_, 1);
}

void Alarm::reset() {
    eventfd_t count;
    eventfd_read(event_, &count);
}

Alarm::Woken Alarm::wait(int descriptor, Seconds timeout) const {
    const int64_t nanoseconds = std::chrono::nanoseconds(clockSpan(timeout)).count();
    const timespec span{nanoseconds / 1'000'000'000, nanoseconds % 1'000'000'000};
    pollfd files[] = {{event_, POLLIN, 0}, {descriptor, POLLIN, 0}};
    while (ppoll(files, 2, &span, nullptr) < 0 && errno == EINTR) {
    }
    return files[0].revents ? Rung : files[1].revents ? Readable : TimedOut;
}

} // namespace vela
