#include "libs/foundation/FatalSignals.h"

#include <array>
#include <atomic>
#include <csignal>
#include <mutex>

namespace vela {

namespace {

std::array<std::atomic<void (*)(int)>, 4> functions;
struct sigaction previous[NSIG];

void handle(int signal, siginfo_t* info, void*) {
    for (auto function = functions.rbegin(); function != functions.rend(); ++function)
        if (const auto call = function->load()) call(signal);
    sigaction(signal, &previous[signal], nullptr);
    if (info->si_code <= 0) raise(signal); // a fault of the processor comes again by itself
}

// So that there is room for the handler when the stack of this thread has overflowed.
void keepSpareStack() {
    static char spare[1 << 16];
    stack_t stack{};
    if (sigaltstack(nullptr, &stack) != 0 || !(stack.ss_flags & SS_DISABLE)) return;
    stack = {.ss_sp = spare, .ss_flags = 0, .ss_size = sizeof spare};
    sigaltstack(&stack, nullptr);
}

void install() {
    keepSpareStack();
    struct sigaction action {};
    action.sa_sigaction = handle;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    for (int signal : {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGABRT}) sigaction(signal, &action, &previous[signal]);
}

} // namespace

void callAtFatalSignal(void (*lastWords)(int signal)) {
    static std::mutex mutex;
    static size_t count = 0;
    std::lock_guard lock(mutex);
    if (count == 0) install();
    functions.at(count++) = lastWords;
}

} // namespace vela
