#include "Ratios.h"

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <QTime>
#include <csignal>
#include <cstdlib>
#include <spawn.h>
#include <sys/wait.h>
#include <xcb/damage.h>

// From the start of the application to its first painted window, beside a program that shows one empty window. What the
// steps of the launch take, as the log tells, is allowed on top. Needs a display:
//
//     xvfb-run build-bench/bin/LaunchBench

namespace {

// Tells when something is drawn into a new window of the screen.
class Screen {
public:
    Screen() : connection_(xcb_connect(nullptr, nullptr)) {
        if (xcb_connection_has_error(connection_)) qFatal("There is no display.");
        const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(connection_)).data->root;
        free(xcb_damage_query_version_reply(connection_, xcb_damage_query_version(connection_, 1, 1), nullptr));
        const uint32_t events = XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY;
        xcb_change_window_attributes(connection_, root, XCB_CW_EVENT_MASK, &events);
        xcb_flush(connection_);
        damaged_ = xcb_get_extension_data(connection_, &xcb_damage_id)->first_event + XCB_DAMAGE_NOTIFY;
    }
    void waitForPaintedWindow() {
        int type = 0;
        while (type != damaged_) {
            xcb_generic_event_t* event = xcb_wait_for_event(connection_);
            if (!event) qFatal("The display has gone.");
            type = event->response_type & 0x7f;
            if (type == XCB_CREATE_NOTIFY) {
                const auto window = reinterpret_cast<xcb_create_notify_event_t*>(event)->window;
                xcb_damage_create(connection_, xcb_generate_id(connection_), window, XCB_DAMAGE_REPORT_LEVEL_NON_EMPTY);
                xcb_flush(connection_);
            }
            free(event);
        }
    }

private:
    xcb_connection_t* const connection_;
    int damaged_ = 0;
};

pid_t start(const QString& program) {
    QByteArray path = QFile::encodeName(QCoreApplication::applicationDirPath() + '/' + program);
    char* const arguments[] = {path.data(), nullptr};
    pid_t process = 0;
    if (posix_spawn(&process, path.data(), nullptr, nullptr, arguments, environ)) qFatal("No %s", path.data());
    return process;
}

// Milliseconds from the first step of the latest launch to the last.
double durationOfSteps(const QString& logPath) {
    QFile file(logPath);
    if (!file.open(QIODevice::ReadOnly)) qFatal("The application has written no log.");
    static const QRegularExpression line(
        "(\\d\\d:\\d\\d:\\d\\d\\.\\d+) velacast\\S+ (Application init|velaCast is running)");
    QTime first, last;
    for (const auto& match : line.globalMatch(QString::fromUtf8(file.readAll()))) {
        const QTime time = QTime::fromString(match.captured(1), "HH:mm:ss.zzz");
        if (match.captured(2) == u"velaCast is running") {
            last = time;
        } else if (!first.isValid() || last.isValid()) {
            first = time;
            last = {};
        }
    }
    return first.msecsTo(last);
}

} // namespace

int main(int argc, char** argv) {
    const QTemporaryDir home;
    for (const char* variable : {"HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CACHE_HOME", "XDG_RUNTIME_DIR"})
        qputenv(variable, home.path().toLocal8Bit());
    QCoreApplication application(argc, argv);
    QFile settings(home.filePath("com.nemba.velaCast.plist")); // the question about diagnostics is answered
    if (!settings.open(QIODevice::WriteOnly)) qFatal("No settings");
    settings.write("<plist version=\"1.0\"><dict><key>NMDiagnosticsPermission</key><false/></dict></plist>");
    settings.close();

    pid_t process = 0;
    std::vector<double> steps;
    const QString log = home.filePath("com.nemba.velaCast/Logs/velaCast.log");
    const auto launch = [&process](const char* program) {
        Screen screen;
        process = start(program);
        screen.waitForPaintedWindow();
    };
    const auto end = [&process] {
        kill(process, SIGTERM);
        waitpid(process, nullptr, 0);
    };
    Ratios ratios;
    const int window = ratios.add(
        "one empty window", [&] { launch("BareWindow"); }, end);
    const int cast = ratios.add(
        "velacast", [&] { launch("velacast"); },
        [&] {
            end();
            steps.push_back(durationOfSteps(log));
        });
    ratios.run(15);
    std::nth_element(steps.begin(), steps.begin() + steps.size() / 2, steps.end());
    const double allowed = steps[steps.size() / 2];
    const double ratio = (ratios.median(cast) - allowed) / ratios.median(window);
    std::printf("steps of the launch %31.3f ms\nvelacast without them / one empty window = %.2f, at most 1.50: %s\n",
                allowed, ratio, ratio <= 1.5 ? "holds" : "MISSED");
    return ratio > 1.5;
}
