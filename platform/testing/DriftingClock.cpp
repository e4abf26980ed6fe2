// Loaded into a sound server, lets its clock, and so that of its devices, run VELA_CLOCK_DRIFT ppm fast.
#include <cstdlib>
#include <ctime>
#include <sys/syscall.h>
#include <sys/timerfd.h>
#include <unistd.h>

namespace {

using Nanoseconds = double;

Nanoseconds toNumber(const timespec& time) {
    return double(time.tv_sec) * 1e9 + double(time.tv_nsec);
}

timespec toTime(Nanoseconds number) {
    const auto whole = static_cast<long long>(number);
    return {whole / 1'000'000'000, whole % 1'000'000'000};
}

Nanoseconds realNow() {
    timespec now{};
    syscall(SYS_clock_gettime, CLOCK_MONOTONIC, &now);
    return toNumber(now);
}

struct Drift {
    const Nanoseconds begin = realNow();
    const double speed = 1 + std::atof(std::getenv("VELA_CLOCK_DRIFT")) / 1e6;
    Nanoseconds shown(Nanoseconds real) const { return begin + (real - begin) * speed; }
    Nanoseconds real(Nanoseconds shown) const { return begin + (shown - begin) / speed; }
};

const Drift& drift() {
    static const Drift drift;
    return drift;
}

} // namespace

extern "C" int clock_gettime(clockid_t clock, timespec* time) noexcept {
    if (clock != CLOCK_MONOTONIC) return int(syscall(SYS_clock_gettime, clock, time));
    *time = toTime(drift().shown(realNow()));
    return 0;
}

// Of any clock, as servers only use that one.
extern "C" int timerfd_settime(int timer, int flags, const itimerspec* wanted, itimerspec* before) noexcept {
    itimerspec real = *wanted;
    if (flags & TFD_TIMER_ABSTIME && toNumber(wanted->it_value) > 0)
        real.it_value = toTime(drift().real(toNumber(wanted->it_value)));
    return int(syscall(SYS_timerfd_settime, timer, flags, &real, before));
}
