#include "platform/threads/Realtime.h"

#include <atomic>
#if defined(__SSE__)
#include <xmmintrin.h>
#endif

namespace vela {

namespace {

// Reached without the allocation that a thread's first use of a library's variables may take otherwise.
__attribute__((tls_model("initial-exec"))) thread_local int depth = 0;
std::atomic<int> logs{0};

} // namespace

#if defined(__SSE__)
constexpr unsigned TinyIsZero = 0x8040; // results and operands
RealtimeScope::RealtimeScope() : floatMode_(_mm_getcsr()) {
    ++depth;
    _mm_setcsr(floatMode_ | TinyIsZero);
}
RealtimeScope::~RealtimeScope() {
    _mm_setcsr(floatMode_);
    --depth;
}
#else
RealtimeScope::RealtimeScope() : floatMode_(0) {
    ++depth;
}
RealtimeScope::~RealtimeScope() {
    --depth;
}
#endif

bool isInRealtimeScope() {
    return depth > 0;
}

int logsInRealtimeScope() {
    return logs;
}

void noteLogMessage() {
    if (depth > 0) ++logs;
}

} // namespace vela
