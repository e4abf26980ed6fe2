// For benchmarks that let a show run and see what that costs.
#pragma once

#include "platform/threads/Queue.h"

#include <QEventLoop>
#include <sys/resource.h>

namespace vela::testing {

inline double processorSeconds(int who) {
    rusage usage;
    getrusage(who, &usage);
    return double(usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) +
           double(usage.ru_utime.tv_usec + usage.ru_stime.tv_usec) / 1e6;
}

inline void wait(double seconds) {
    QEventLoop loop;
    Queue::main().after(Seconds(seconds), [&] { loop.quit(); });
    loop.exec();
}

} // namespace vela::testing
