#include "platform/testing/traps/RealtimeTraps.h"

#include "platform/threads/Realtime.h"

#include <atomic>
#include <cerrno>
#include <dlfcn.h>
#include <execinfo.h>
#include <pthread.h>
#include <sstream>

namespace {

std::atomic<bool> isOn{false};
std::atomic<int> allocationCount{0}, lockCount{0}, logsBefore{0};
std::atomic<int> firstDepth{0};
void* firstFrames[32];
__attribute__((tls_model("initial-exec"))) thread_local bool isCounting = false;

[[maybe_unused]] void count(std::atomic<int>& counter) {
    if (!isOn.load(std::memory_order_relaxed) || isCounting || !vela::isInRealtimeScope()) return;
    isCounting = true; // what `backtrace` does is not the thread's fault
    int none = 0;
    if (firstDepth.compare_exchange_strong(none, 1)) firstDepth = backtrace(firstFrames, std::size(firstFrames));
    counter.fetch_add(1);
    isCounting = false;
}

// The function of the C library that stands behind ours.
template <typename Function> [[maybe_unused]] Function* behind(Function*, const char* name) {
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

} // namespace

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

// The functions below stand in front of the C library's own for the whole program.
extern "C" {
void* __libc_malloc(size_t);
void* __libc_calloc(size_t, size_t);
void* __libc_realloc(void*, size_t);
void* __libc_memalign(size_t, size_t);
void __libc_free(void*);

void* malloc(size_t size) {
    count(allocationCount);
    return __libc_malloc(size);
}
void* calloc(size_t number, size_t size) {
    count(allocationCount);
    return __libc_calloc(number, size);
}
void* realloc(void* memory, size_t size) {
    count(allocationCount);
    return __libc_realloc(memory, size);
}
void* memalign(size_t alignment, size_t size) {
    count(allocationCount);
    return __libc_memalign(alignment, size);
}
void* aligned_alloc(size_t alignment, size_t size) {
    return memalign(alignment, size);
}
int posix_memalign(void** memory, size_t alignment, size_t size) {
    *memory = memalign(alignment, size);
    return *memory || !size ? 0 : ENOMEM;
}
void free(void* memory) {
    if (memory) count(allocationCount);
    __libc_free(memory);
}

int pthread_mutex_lock(pthread_mutex_t* mutex) {
    static const auto lock = behind(&pthread_mutex_lock, "pthread_mutex_lock");
    count(lockCount);
    return lock(mutex);
}
int pthread_rwlock_rdlock(pthread_rwlock_t* mutex) {
    static const auto lock = behind(&pthread_rwlock_rdlock, "pthread_rwlock_rdlock");
    count(lockCount);
    return lock(mutex);
}
int pthread_rwlock_wrlock(pthread_rwlock_t* mutex) {
    static const auto lock = behind(&pthread_rwlock_wrlock, "pthread_rwlock_wrlock");
    count(lockCount);
    return lock(mutex);
}
int clock_nanosleep(clockid_t clock, int flags, const timespec* time, timespec* left) {
    static const auto sleep = behind(&clock_nanosleep, "clock_nanosleep");
    count(lockCount);
    return sleep(clock, flags, time, left);
}
int nanosleep(const timespec* time, timespec* left) {
    static const auto sleep = behind(&nanosleep, "nanosleep");
    count(lockCount);
    return sleep(time, left);
}
}

#endif

namespace vela::testing {

RealtimeTraps::RealtimeTraps() {
    void* frame;
    backtrace(&frame, 1); // loads what it needs
    allocationCount = 0;
    lockCount = 0;
    logsBefore = logsInRealtimeScope();
    firstDepth = 0;
    isOn = true;
}

RealtimeTraps::~RealtimeTraps() {
    isOn = false;
}

int RealtimeTraps::allocations() const {
    return allocationCount;
}
int RealtimeTraps::locks() const {
    return lockCount;
}
int RealtimeTraps::logs() const {
    return logsInRealtimeScope() - logsBefore;
}

std::string RealtimeTraps::first() const {
    std::ostringstream text;
    char** names = backtrace_symbols(firstFrames, firstDepth);
    for (int i = 0; i < firstDepth; ++i) text << names[i] << '\n';
    free(names);
    return text.str();
}

} // namespace vela::testing
