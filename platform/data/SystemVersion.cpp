#include "platform/data/SystemVersion.h"

#include <mutex>

namespace vela {

namespace {

std::mutex versionMutex;
SystemVersion version;

} // namespace

SystemVersion systemVersion() {
    std::lock_guard lock(versionMutex);
    return version;
}

void overrideSystemVersion(const SystemVersion& other) {
    std::lock_guard lock(versionMutex);
    version = other;
}

} // namespace vela
