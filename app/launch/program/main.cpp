#include "app/base/uikit/controls/HYTheme.h"
#include "app/launch/HYAppDelegate.h"
#include "app/launch/HYApplication.h"
#include "app/launch/LogSetup.h"
#include "app/launch/services/PreferencesReset.h"
#include "libs/foundation/BundleInformation.h"
#include "libs/foundation/NMLog.h"
#include "libs/foundation/NMLogSniffer.h"
#include "platform/data/FileLooks.h"
#include "platform/data/SilentFiles.h"
#include "platform/data/UserDefaults.h"
#include "platform/threads/MainThread.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Images.h"

#include <QDir>
#include <QFileInfo>
#include <QFontMetrics>
#include <QUrl>
#include <csignal>
#include <cstdio>
#include <malloc.h>
#include <sys/resource.h>
#include <thread>
#include <unistd.h>

using namespace vela;

namespace {

bool hasWindowSystem() {
    return !qEnvironmentVariableIsEmpty("DISPLAY") || !qEnvironmentVariableIsEmpty("WAYLAND_DISPLAY");
}

// Films, connections and devices are many, and a session's usual limit is low.
void allowManyOpenFiles() {
    rlimit limit{};
    if (getrlimit(RLIMIT_NOFILE, &limit) != 0) return;
    limit.rlim_cur = std::max(limit.rlim_cur, std::min<rlim_t>(limit.rlim_max, 65536));
    setrlimit(RLIMIT_NOFILE, &limit);
}

void tellThatItIsUnseen(int process) {
    HYTheme::sharedTheme().applyToApplication();
    Alert("velaCast is running already, without windows.",
          QStringLiteral("It was started without a display, and is steered by remote control. To work in windows, end "
                         "it first:\n\nkill %1")
              .arg(process))
        .runModal();
}

void tellThatItIsElsewhere() {
    HYTheme::sharedTheme().applyToApplication();
    Alert("velaCast is running already, on another display.",
          "You are logged in twice, and it has its windows there. Go on in that session, or quit velaCast there first.")
        .runModal();
}

// What a shell's user asks for. None when the program is to start.
std::optional<QString> answerInTerminal(const QStringList& arguments) {
    if (arguments.contains("--version")) return "velaCast " + shortVersionString();
    if (arguments.contains("--help") || arguments.contains("-h"))
        return "Usage: velacast [show, template, layer or velacast2:// address]…\n"
               "       velacast --version\n"
               "The guide to velaCast is in the menu Help.";
    return {};
}

int run(int argc, char** argv) {
    // As early as may be, for what goes wrong with the display; but a second start keeps out of the first one's log.
    const bool mayBeSecond = isLogInUse();
    if (!mayBeSecond) openLog();
    HYApplication application(argc, argv);
    QStringList wanted = application.arguments().mid(1);
    for (QString& file : wanted) // whoever opens it runs in another folder
        if (QUrl(file).scheme().isEmpty() || presenceOfFile(file) != FilePresence::Missing)
            file = QFileInfo(file).absoluteFilePath();
    if (application.firstInstance().handOver(wanted)) {
        std::fputs("velaCast is running already.\n", stderr);
        if (const int other = application.firstInstance().processWithoutWindows()) tellThatItIsUnseen(other);
        if (application.firstInstance().isOnOtherDisplay()) tellThatItIsElsewhere();
        return 0;
    }
    if (mayBeSecond) openLog();
    // Desktops start it in the folder of the file that was clicked, whose disk could not be taken out any more.
    QDir::setCurrent(QDir::homePath());
    // Finding the font among all that are installed takes a while. Nothing needs it before the first window.
    Queue::global().async([] { QFontMetrics(QFont()).boundingRect("velaCast"); });
    HYTheme::sharedTheme().applyToApplication();
    application.setWindowIcon(imageNamed("velaCast"));
    HYAppDelegate delegate(application);
    application.open(wanted);
    Queue::main().async([&] { delegate.finishLaunching(); });
    return application.exec();
}

// Without the destructors of the libraries' statics, which some thirty threads may still be using.
[[noreturn]] void endProcess(int result) {
    UserDefaults::standard().synchronize();
    NMLogSniffer::sharedLogSniffer().finishLogging();
    std::fflush(nullptr);
    _exit(result);
}

} // namespace

// Libraries end the program by this when the display or the session has gone. Here it ends as it does elsewhere: what
// they mean would destroy the statics of all libraries first, while recordings are being written.
extern "C" void exit(int result) noexcept {
    const auto quit = [] {
        if (auto* delegate = HYAppDelegate::shared()) delegate->quitWithoutDisplay();
    };
    if (isMainThread()) {
        quit();
    } else { // the main thread will be through first
        Queue::main().async(quit);
        std::this_thread::sleep_for(std::chrono::minutes(2));
    }
    endProcess(result);
}

int main(int argc, char** argv) {
    if (const auto answer = answerInTerminal(QStringList(argv + 1, argv + argc)))
        return std::puts(qPrintable(*answer)), 0;
    mallopt(M_ARENA_MAX, 16); // else each of a hundred threads keeps the most that it ever needed
    allowManyOpenFiles();
    std::signal(SIGPIPE, SIG_IGN); // as libraries write to the display, whose end is no reason to die without a word
    const auto noWaiting = keepQtFromSilentFiles();
    QCoreApplication::setApplicationName("velaCast");
    QCoreApplication::setOrganizationName("nemba");
    QGuiApplication::setDesktopFileName("velacast");
    if (!hasWindowSystem() && qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM")) {
        qputenv("QT_QPA_PLATFORM", "offscreen");
        std::fputs("velaCast: there is no display, so it runs without windows.\n", stderr);
    }
    // X is preferred where there is Wayland as well: only there pictures go on while the main thread is busy.
    if (!qEnvironmentVariableIsEmpty("DISPLAY") && qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "xcb");
    const int result = run(argc, argv);
    NMLogClose();
    relaunchIfPrepared();
    endProcess(result);
}
