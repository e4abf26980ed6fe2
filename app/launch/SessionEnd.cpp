#include "app/launch/SessionEnd.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/eventfd.h>
#include <unistd.h>

namespace vela {

namespace {

int (*descriptorOf)(void* connection) = nullptr;

// From now on the descriptor names something that never has anything to say, else this would be called without end.
void silence(void* connection) {
    const int silent = eventfd(0, EFD_CLOEXEC);
    dup3(silent, descriptorOf(connection), O_CLOEXEC);
    close(silent);
}

} // namespace

void outliveSessionManager() {
    using Handler = void (*)(void*);
    void* library = dlopen("libICE.so.6", RTLD_LAZY | RTLD_NOLOAD); // there only when Qt uses it
    if (!library) return;
    descriptorOf = reinterpret_cast<int (*)(void*)>(dlsym(library, "IceConnectionNumber"));
    const auto setHandler = reinterpret_cast<Handler (*)(Handler)>(dlsym(library, "IceSetIOErrorHandler"));
    if (descriptorOf && setHandler) setHandler(silence);
}

} // namespace vela
