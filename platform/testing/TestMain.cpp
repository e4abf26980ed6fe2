#include "platform/testing/FileTraps.h"
#include "platform/testing/Testing.h"

#include <QApplication>
#include <QDir>
#include <QElapsedTimer>
#include <QStandardPaths>
#include <QTemporaryDir>
#include <cstdio>
#include <gtest/gtest.h>
#include <unistd.h>

namespace vela::testing {

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr int busyMachine = 240000;
#else
constexpr int busyMachine = 60000;
#endif

bool spinUntil(const std::function<bool()>& condition, int milliseconds) {
    // Whoever waits for seconds wants to see it come, and a busy machine may take a minute. What is not to come gets
    // just its time, as after that it may come.
    if (milliseconds >= 5000) milliseconds = std::max(milliseconds, busyMachine);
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

int main(int argc, char** argv) {
    if (qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM")) qputenv("QT_QPA_PLATFORM", "offscreen");
    // Which plug-ins GStreamer has is the same for all runs, and to find it out can take a minute on a busy machine.
    const QString caches = QStandardPaths::writableLocation(QStandardPaths::GenericCacheLocation);
    if (qEnvironmentVariableIsEmpty("GST_REGISTRY"))
        qputenv("GST_REGISTRY", QFile::encodeName(caches + "/velaCast-tests/gstreamer"));
    // Settings, support files and what is temporary lie in a folder of this run, so that no run sees another's. Static,
    // since some things are written at exit.
    static QTemporaryDir home(QDir::tempPath() + "/velaCastTests-XXXXXX");
    for (auto [variable, folder] : {std::pair("XDG_CONFIG_HOME", "config"),
                                    {"XDG_DATA_HOME", "data"},
                                    {"XDG_CACHE_HOME", "cache"},
                                    {"TMPDIR", "tmp"}}) {
        QDir(home.path()).mkdir(folder);
        qputenv(variable, home.filePath(folder).toLocal8Bit());
    }
    // So do recordings and pictures.
    QFile folders(home.filePath("config/user-dirs.dirs"));
    if (!folders.open(QFile::WriteOnly)) return 1;
    for (const char* folder : {"Desktop", "Documents", "Download", "Music", "Pictures", "Videos"}) {
        QDir(home.path()).mkdir(folder);
        folders.write(
            QStringLiteral("XDG_%1_DIR=\"%2\"\n").arg(QString(folder).toUpper(), home.filePath(folder)).toUtf8());
    }
    folders.close();
    // Shared memory has names of the test's own. A test program that is started by a test shares it with that one.
    if (qEnvironmentVariableIsEmpty("VELA_SHARED_OBJECTS"))
        qputenv("VELA_SHARED_OBJECTS", "velaCastTests" + QByteArray::number(getpid()) + '-');
    // Nor does any run reach into the desktop of whoever runs it. Tests that need a bus start one.
    qputenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/dev/null");
    qputenv("VELA_END_AT_BROKEN_PROMISE", "1"); // platform/threads/ThreadChecks.h
    vela::testing::trapFilesBelow(home.filePath("tmp").toStdString());
    ::testing::InitGoogleTest(&argc, argv);
    auto application = vela::testing::makeApplication(argc, argv);
    QCoreApplication::setApplicationName("velaCastTests");
    const int result = RUN_ALL_TESTS();
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // these have something to tell at exit
    // Without the destructors of the libraries' statics, which some threads may still be using, as velaCast itself.
    application.reset();
    home.remove();
    std::fflush(nullptr);
    _exit(result);
#endif
    return result;
}
