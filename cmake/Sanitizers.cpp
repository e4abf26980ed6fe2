// Part of every program that is built with a sanitizer: what that can't see by itself, mostly of libraries that were
// built without it.
//
// Known and not suppressed, as ours could look the same: races inside libsrt, on static buffers of libXau and PipeWire
// when two threads connect at once, and on a descriptor's number that libxcb has freed; with the whole program also
// inside Mesa, libX11, Qt WebEngine and the loader of libraries. That one deletes objects with another size than they
// were made with: the address sanitizer wants ASAN_OPTIONS=new_delete_type_mismatch=0 for the program.
#include <cstdarg>
#include <unistd.h>

#ifdef __SANITIZE_ADDRESS__
extern "C" const char* __lsan_default_suppressions() {
    return
        // Keeps 1168 bytes of each encoder, also when all that a program does is to open and close one.
        "leak:x265_malloc\n"
        // Refers to the patterns of its configuration by their distance, which is no pointer to the sanitizer.
        "leak:libfontconfig.so\n"
        // Keeps what it has read from the desktop's bus last.
        "leak:libdbus-1.so\n";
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
        // Destroys the lock of a display while it holds it.
        "mutex:libX11.so\n"
        // Events go from thread to thread under a futex.
        "race:^QEvent::type\n"
        // Threads hand each other pieces of memory under locks that are futexes of its own.
        "called_from_lib:libglib-2.0.so\n"
        "called_from_lib:libgio-2.0.so\n"
        "called_from_lib:libgobject-2.0.so\n"
        "mutex:libgobject-2.0.so\n" // whose locks it sees taken, but not given back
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
        // Calls us back under locks that it takes itself.
        "race:libpulse\n"
        // The C library keeps the name of the time zone under a lock of its own.
        "race:^tzset_internal$\n";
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
#endif
