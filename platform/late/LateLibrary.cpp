#include "late/LateLibrary.h"

#include "late/LateFunctions.h"

#include <cstdio>
#include <cstdlib>
#include <dlfcn.h>
#include <mutex>
#include <utility>

namespace vela {

namespace {

LateLibrary* newest; // they are added one after the other, while the program is loaded

// At the end the system closes all libraries, and what one that is being opened needs would then be set up again.
std::mutex opening;
bool isEnding; // with the mutex

void stopOpening() {
    const std::lock_guard lock(opening);
    isEnding = true;
}

// Ends the program, as the system does with one that starts without its libraries.
[[noreturn]] void fail(const char* reason) {
    std::fprintf(stderr, "%s\n", reason);
    std::abort();
}

void* handle(const char* file) {
    void* const library = dlopen(file, RTLD_NOW | RTLD_LOCAL); // opened once, and the same each time
    if (!library) fail(dlerror());
    return library;
}

} // namespace

bool LateLibrary::add() {
    next_ = std::exchange(newest, this);
    return true;
}

void LateLibrary::open() {
    for (const char* const* file = files_; *file; ++file) handle(*file);
    if (!isOpen_.exchange(true) && opened_) opened_();
}

void* LateLibrary::find(const char* function) {
    if (!isOpen_) open();
    for (const char* const* file = files_; *file; ++file)
        if (void* const address = dlsym(handle(*file), function)) return address;
    fail(dlerror());
}

void openLateLibraries() {
    if (std::atexit(stopOpening) != 0) return; // it ends already
    for (LateLibrary* library = newest; library; library = library->next()) {
        const std::lock_guard lock(opening);
        if (isEnding) return;
        library->open();
    }
}

} // namespace vela

// A function that was not called yet leads here, with its entry in r11 and its library in r10. The registers that hold
// arguments are kept, and the call goes on to where it was meant to go.
struct LateFunction {
    void* address;
    const char* name;
};

extern "C" [[gnu::used, gnu::visibility("hidden")]] void* velaFindLateFunction(vela::LateLibrary* library,
                                                                               LateFunction* function) {
    void* const address = library->find(function->name);
    __atomic_store_n(&function->address, address, __ATOMIC_RELEASE);
    return address;
}

#ifdef __x86_64__
asm(R"(
    .text
    .globl velaCallLateFunction
    .type velaCallLateFunction, @function
velaCallLateFunction:
    .cfi_startproc
    pushq %rbp
    .cfi_def_cfa_offset 16
    .cfi_offset %rbp, -16
    movq %rsp, %rbp
    .cfi_def_cfa_register %rbp
    pushq %rdi
    pushq %rsi
    pushq %rdx
    pushq %rcx
    pushq %r8
    pushq %r9
    pushq %rax
    subq $136, %rsp
    movups %xmm0, (%rsp)
    movups %xmm1, 16(%rsp)
    movups %xmm2, 32(%rsp)
    movups %xmm3, 48(%rsp)
    movups %xmm4, 64(%rsp)
    movups %xmm5, 80(%rsp)
    movups %xmm6, 96(%rsp)
    movups %xmm7, 112(%rsp)
    movq %r10, %rdi
    movq %r11, %rsi
    call velaFindLateFunction
    movq %rax, %r11
    movups (%rsp), %xmm0
    movups 16(%rsp), %xmm1
    movups 32(%rsp), %xmm2
    movups 48(%rsp), %xmm3
    movups 64(%rsp), %xmm4
    movups 80(%rsp), %xmm5
    movups 96(%rsp), %xmm6
    movups 112(%rsp), %xmm7
    addq $136, %rsp
    popq %rax
    popq %r9
    popq %r8
    popq %rcx
    popq %rdx
    popq %rsi
    popq %rdi
    popq %rbp
    .cfi_def_cfa %rsp, 8
    jmp *%r11
    .cfi_endproc
    .size velaCallLateFunction, . - velaCallLateFunction
)");
#endif
