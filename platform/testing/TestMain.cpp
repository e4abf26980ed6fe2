#include "testing/Testing.h"

#include <QApplication>
#include <QDir>
#include <QElapsedTimer>
#include <QTemporaryDir>
#include <cstdarg>
#include <gtest/gtest.h>
#include <unistd.h>

namespace vela::testing {

bool spinUntil(const std::function<bool()>& condition, int milliseconds) {
    QElapsedTimer timer;
    timer.start();
    while (!condition()) {
        if (timer.elapsed() > milliseconds) return false;
        QCoreApplication::processEvents(QEventLoop::AllEvents, 5);
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    return true;
}

[[gnu::weak]] std::unique_ptr<QApplication> makeApplication(int& argc, char** argv) {
    return std::make_unique<QApplication>(argc, argv);
}

} // namespace vela::testing

#ifdef __SANITIZE_THREAD__
// Qt's libraries are not instrumented, so the sanitizer can't see that they count who still uses the memory they free.
// The sound server's client library is not either.
extern "C" const char* __tsan_default_suppressions() {
    return "called_from_lib:libQt6Core.so\nrace:libpulse\n";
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

int main(int argc, char** argv) {
    if (qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM")) qputenv("QT_QPA_PLATFORM", "offscreen");
    // Settings, support files and what is temporary lie in a folder of this run, so that no run sees another's. Static,
    // since some things are written at exit.
    static const QTemporaryDir home(QDir::tempPath() + "/velaCastTests-XXXXXX");
    for (auto [variable, folder] : {std::pair("XDG_CONFIG_HOME", "config"),
                                    {"XDG_DATA_HOME", "data"},
                                    {"XDG_CACHE_HOME", "cache"},
                                    {"TMPDIR", "tmp"}}) {
        QDir(home.path()).mkdir(folder);
        qputenv(variable, home.filePath(folder).toLocal8Bit());
    }
    // The same for memory that processes share. A test program started by a test shares it with that one.
    if (qEnvironmentVariableIsEmpty("VELA_SHARED_OBJECTS"))
        qputenv("VELA_SHARED_OBJECTS", "velaCastTests" + QByteArray::number(getpid()) + '-');
    // Nor does any run reach into the desktop of whoever runs it. Tests that need a bus start one.
    qputenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/dev/null");
    ::testing::InitGoogleTest(&argc, argv);
    const auto application = vela::testing::makeApplication(argc, argv);
    QCoreApplication::setApplicationName("velaCastTests");
    return RUN_ALL_TESTS();
}
