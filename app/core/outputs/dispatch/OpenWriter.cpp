#include "app/core/outputs/dispatch/OpenWriter.h"

#include "platform/threads/HostClock.h"

#include <condition_variable>
#include <mutex>

namespace vela {

namespace {

struct All {
    std::mutex mutex;
    std::condition_variable changed;
    int open = 0;
};

All& all() {
    static auto* all = new All;
    return *all;
}

void count(int change) {
    std::lock_guard lock(all().mutex);
    all().open += change;
    all().changed.notify_all();
}

} // namespace

OpenWriter::OpenWriter() {
    count(+1);
}
OpenWriter::~OpenWriter() {
    count(-1);
}

bool OpenWriter::waitUntilNone(Seconds timeout) {
    std::unique_lock lock(all().mutex);
    return all().changed.wait_for(lock, clockSpan(timeout), [] { return all().open == 0; });
}

} // namespace vela
