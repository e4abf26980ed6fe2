// Stands in front of the C library's functions that touch files by their path. When the main thread calls one for a
// file in the trapped folder, where it could be held up for as long as a disk likes, the program ends and tells who
// called. It is linked into each test program, and can be loaded into any other with LD_PRELOAD: that one goes on, and
// tells of each caller once. So does a test program with VELA_LIST_BROKEN_PROMISES.
#include "platform/testing/FileTraps.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <cxxabi.h>
#include <dirent.h>
#include <dlfcn.h>
#include <execinfo.h>
#include <fcntl.h>
#include <mutex>
#include <set>
#include <string>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/vfs.h>
#include <sys/xattr.h>
#include <unistd.h>

namespace {

constexpr const char* folderVariable = "VELA_TRAPPED_FOLDER";
constexpr const char *endVariable = "VELA_END_AT_BROKEN_PROMISE", *listVariable = "VELA_LIST_BROKEN_PROMISES";

// What the program itself knows: whether the calling thread may touch any file now. One that keeps its names to itself
// is judged by the thread alone, and a test without that library is free.
using Judge = bool();

struct Trap {
    std::string folder = std::getenv(folderVariable) ? std::getenv(folderVariable) : "";
    Judge* mayTouchFiles = reinterpret_cast<Judge*>(dlsym(RTLD_DEFAULT, "velaMayTouchFiles"));
    bool isTest = false;
    std::mutex mutex;
    std::set<std::string> told;
};

Trap& trap() {
    static Trap& trap = *new Trap;
    return trap;
}

std::string nameOf(const char* symbol) {
    const char *open = std::strchr(symbol, '('), *plus = open ? std::strchr(open, '+') : nullptr;
    if (!plus || plus == open + 1) return symbol;
    const std::string mangled(open + 1, plus);
    int status = 0;
    char* name = abi::__cxa_demangle(mangled.c_str(), nullptr, nullptr, &status);
    const std::string text = status == 0 ? name : mangled;
    std::free(name);
    return text;
}

[[gnu::cold]] void tell(const char* function, const char* path) {
    static thread_local bool isTelling = false;
    if (isTelling) return;
    isTelling = true;
    void* calls[64];
    const int count = backtrace(calls, 64);
    char** const symbols = backtrace_symbols(calls, count);
    std::string callers;
    for (int i = 2; symbols && i < count; ++i) callers += "    " + nameOf(symbols[i]) + '\n';
    std::free(symbols);
    std::lock_guard lock(trap().mutex);
    if (trap().told.insert(callers).second) {
        std::fprintf(stderr, "The main thread waits for a disk: %s(%s)\n%s", function, path, callers.c_str());
        if (std::getenv(endVariable) && !std::getenv(listVariable)) std::abort();
    }
    isTelling = false;
}

void look(const char* function, const char* path) {
    static thread_local const bool isMain = gettid() == getpid();
    if (!isMain || !path || path[0] != '/') return;
    const Trap& here = trap();
    if (here.folder.empty() || std::strncmp(path, here.folder.c_str(), here.folder.size()) != 0) return;
    if (here.mayTouchFiles ? !here.mayTouchFiles() : !here.isTest) tell(function, path);
}

template <typename Function> Function* behind(Function*, const char* name) {
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

} // namespace

void vela::testing::trapFilesBelow(const std::string& folder) {
    trap().folder = folder + '/';
    trap().isTest = true;
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // which stand there themselves

// Weak, as a test may stand before one of them itself.
#define TRAP(result, name, parameters, arguments, path)                                                                \
    extern "C" [[gnu::weak]] result name parameters {                                                                  \
        static const auto real = behind(&name, #name);                                                                 \
        look(#name, path);                                                                                             \
        return real arguments;                                                                                         \
    }
#define TRAP_OPEN(name, parameters, arguments, path)                                                                   \
    extern "C" [[gnu::weak]] int name parameters {                                                                     \
        static const auto real = behind(&name, #name);                                                                 \
        look(#name, path);                                                                                             \
        va_list more;                                                                                                  \
        va_start(more, flags);                                                                                         \
        const mode_t mode = flags & (O_CREAT | __O_TMPFILE) ? va_arg(more, mode_t) : 0;                                \
        va_end(more);                                                                                                  \
        return real arguments;                                                                                         \
    }

TRAP_OPEN(open, (const char* path, int flags, ...), (path, flags, mode), path)
TRAP_OPEN(open64, (const char* path, int flags, ...), (path, flags, mode), path)
TRAP_OPEN(openat, (int folder, const char* path, int flags, ...), (folder, path, flags, mode), path)
TRAP_OPEN(openat64, (int folder, const char* path, int flags, ...), (folder, path, flags, mode), path)
TRAP(FILE*, fopen, (const char* path, const char* mode), (path, mode), path)
TRAP(FILE*, fopen64, (const char* path, const char* mode), (path, mode), path)
TRAP(DIR*, opendir, (const char* path), (path), path)

TRAP(int, stat, (const char* path, struct stat* about) noexcept, (path, about), path)
TRAP(int, stat64, (const char* path, struct stat64* about) noexcept, (path, about), path)
TRAP(int, lstat, (const char* path, struct stat* about) noexcept, (path, about), path)
TRAP(int, lstat64, (const char* path, struct stat64* about) noexcept, (path, about), path)
TRAP(int, statx, (int folder, const char* path, int flags, unsigned mask, struct statx* about) noexcept,
     (folder, path, flags, mask, about), path)
TRAP(int, access, (const char* path, int mode) noexcept, (path, mode), path)
TRAP(int, faccessat, (int folder, const char* path, int mode, int flags) noexcept, (folder, path, mode, flags), path)
TRAP(ssize_t, readlink, (const char* path, char* target, size_t size) noexcept, (path, target, size), path)
TRAP(int, statfs, (const char* path, struct statfs* about) noexcept, (path, about), path)
TRAP(int, statfs64, (const char* path, struct statfs64* about) noexcept, (path, about), path)
TRAP(int, statvfs, (const char* path, struct statvfs* about) noexcept, (path, about), path)
TRAP(int, statvfs64, (const char* path, struct statvfs64* about) noexcept, (path, about), path)
TRAP(ssize_t, getxattr, (const char* path, const char* name, void* value, size_t size) noexcept,
     (path, name, value, size), path)

TRAP(int, rename, (const char* from, const char* path) noexcept, (from, path), path)
TRAP(int, renameat2, (int one, const char* from, int other, const char* path, unsigned flags) noexcept,
     (one, from, other, path, flags), path)
TRAP(int, link, (const char* from, const char* path) noexcept, (from, path), path)
TRAP(int, unlink, (const char* path) noexcept, (path), path)
TRAP(int, rmdir, (const char* path) noexcept, (path), path)
TRAP(int, mkdir, (const char* path, mode_t mode) noexcept, (path, mode), path)

#endif
