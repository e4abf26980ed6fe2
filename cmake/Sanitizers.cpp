// Part of every program that is built with a sanitizer: what that can't see by itself, mostly of libraries that were
// built without it.
//
// Known and not suppressed, as ours could look the same: races inside libsrt, on static buffers of PipeWire when two
// threads connect at once, and inside Mesa and Qt WebEngine. That one deletes objects with another size than they were
// made with: the address sanitizer wants ASAN_OPTIONS=new_delete_type_mismatch=0 for the program.
#include <cstdarg>
#include <cstdint>
#include <dlfcn.h>
#include <sanitizer/tsan_interface.h>
#include <unistd.h>

#ifdef __SANITIZE_ADDRESS__
extern "C" const char* __lsan_default_suppressions() {
    return
        // Keeps 1168 bytes of each encoder, also when all that a program does is to open and close one.
        "leak:x265_malloc\n"
        // Refers to the patterns of its configuration by their distance, which is no pointer to the sanitizer.
        "leak:libfontconfig.so\n"
        // Keeps what it has read from the desktop's bus last.
        "leak:libdbus-1.so\n"
        // Ends with the process.
        "leak:libQt6WebEngineCore.so\n";
}

// The sanitizer's own `vfork` keeps the place to return to once for each thread. A child that starts another one in the
// same way, as programs without a bond are, leaves the parent with the wrong one, and it ends as if all were well.
extern "C" pid_t vfork() noexcept {
    return fork();
}
#endif

#ifdef __SANITIZE_THREAD__
// The sanitizer sees the memory that such a library takes, fills and frees, but not how its threads agree on that, and
// would report each hand-over as a race. So it leaves out what these libraries do themselves; what our own code does
// with the same memory is watched all the same.
extern "C" const char* __tsan_default_suppressions() {
    return
        // Counts who uses shared data with atomics, and waits with futexes of its own.
        "called_from_lib:libQt6Core.so\n"
        "race:QMetaTypeForType<*>::getDtor\n" // so the last copy of a variant frees its value
        // Fills large shapes on a thread pool, and waits for that with Qt's semaphores.
        "called_from_lib:libQt6Gui.so\n"
        // A thread of its own talks to the desktop's bus, and at the end asks our objects of which class they are.
        "called_from_lib:libQt6DBus.so\n"
        "called_from_lib:libdbus-1.so\n"
        "race:^QObject::disconnect\n"
        // The display has a thread that reads what it sends.
        "called_from_lib:libQt6XcbQpa.so\n"
        "called_from_lib:libxcb.so\n"
        // Who ends by giving back a lock jumps there, and the sanitizer takes that for a call from where it was called
        // itself. So libX11 seems to keep what it gives back when libxcb calls it, and Mesa to give back what only
        // libxcb had taken. Neither calls us while it holds a lock.
        "mutex:libX11.so\n"
        "deadlock:libX11.so\n"
        "mutex:swrast_dri.so\n"
        // Events go from thread to thread under a futex.
        "race:^QEvent::type\n"
        // Threads hand each other pieces of memory under locks that are futexes of its own.
        "called_from_lib:libglib-2.0.so\n"
        "called_from_lib:libgio-2.0.so\n"
        "called_from_lib:libgobject-2.0.so\n"
        "called_from_lib:libsecret-1.so\n"
        // Publish what they have worked out once through atomic pointers.
        "called_from_lib:libfontconfig.so\n"
        "called_from_lib:libharfbuzz.so\n"
        // A decoder's threads tell by an atomic state that a picture is done, and pictures are counted with atomics.
        "called_from_lib:libavcodec.so\n"
        "called_from_lib:libavutil.so\n"
        // The scaler's threads are libavutil's: one takes the locks that the other lets go.
        "called_from_lib:libswscale.so\n"
        // Keeps what it has read of the processors: encoders that begin together both read it.
        "race:libnuma\n"
        // Has a thread that asks for proxies, and waits for its answer with Qt's semaphores.
        "called_from_lib:libQt6Network.so\n"
        // A thread that has looked at files hands them to the main one as an event.
        "race:^QFileInfoGatherer::getInfo\n"
        // Each thread that connects to the display writes the same name into the same place.
        "race:^XauFileName$\n"
        // Calls us back under locks that it takes itself.
        "race:libpulse\n"
        // The C library keeps the name of the time zone under a lock of its own.
        "race:^tzset_internal$\n"
        // So it does with what threads that have ended leave behind.
        "race:_dl_deallocate_tls$\n";
}

// Qt starts programs from a child that shares our memory. The sanitizer's own `clone` takes that child for a copy of
// the process, and from then on sees no lock of the thread that started it. This one comes before it.
extern "C" int __clone(int (*body)(void*), void* stack, int flags, void* argument, ...) noexcept;
extern "C" int clone(int (*body)(void*), void* stack, int flags, void* argument, ...) noexcept {
    va_list rest;
    va_start(rest, argument);
    void* parent = va_arg(rest, void*);
    void* storage = va_arg(rest, void*);
    void* child = va_arg(rest, void*);
    va_end(rest);
    return __clone(body, stack, flags, argument, parent, storage, child);
}

// GLib's locks are futexes of its own, but GStreamer takes them through these functions. So the sanitizer sees that
// what we give to GStreamer on one thread comes back to us on another.
template <typename Function> static Function* original(const char* name) {
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}
extern "C" void g_mutex_init(void* mutex) {
    static const auto init = original<void(void*)>(__func__);
    init(mutex);
    __tsan_release(mutex);
}
extern "C" void g_mutex_lock(void* mutex) {
    static const auto lock = original<void(void*)>(__func__);
    lock(mutex);
    __tsan_acquire(mutex);
}
extern "C" int g_mutex_trylock(void* mutex) {
    static const auto tryLock = original<int(void*)>(__func__);
    const int isLocked = tryLock(mutex);
    if (isLocked) __tsan_acquire(mutex);
    return isLocked;
}
extern "C" void g_mutex_unlock(void* mutex) {
    static const auto unlock = original<void(void*)>(__func__);
    __tsan_release(mutex);
    unlock(mutex);
}
extern "C" void g_cond_wait(void* condition, void* mutex) {
    static const auto wait = original<void(void*, void*)>(__func__);
    __tsan_release(mutex);
    wait(condition, mutex);
    __tsan_acquire(mutex);
}
extern "C" int g_cond_wait_until(void* condition, void* mutex, int64_t end) {
    static const auto wait = original<int(void*, void*, int64_t)>(__func__);
    __tsan_release(mutex);
    const int isSignalled = wait(condition, mutex, end);
    __tsan_acquire(mutex);
    return isSignalled;
}

// These jump to the locks of the C library, as above. Called from here, they look alike, whoever takes them.
extern "C" void g_rec_mutex_lock(void* mutex) {
    static const auto lock = original<void(void*)>(__func__);
    lock(mutex);
}
extern "C" void g_rec_mutex_unlock(void* mutex) {
    static const auto unlock = original<void(void*)>(__func__);
    unlock(mutex);
}
#endif
