#include "platform/testing/VirtualDesktop.h"

#include "platform/testing/Testing.h"

#include <QApplication>
#include <QWidget>
#include <QWindow>
#include <csignal>
#include <gtest/gtest.h>
#include <sys/prctl.h>

namespace vela::testing {

namespace {

constexpr int Patience = 60000; // ms

// Answers its first line. It ends with us, should a test crash.
QByteArray startServer(QProcess& server, const QString& program, const QStringList& arguments) {
    server.setChildProcessModifier([] { prctl(PR_SET_PDEATHSIG, SIGTERM); });
    server.start(program, arguments);
    while (!server.canReadLine())
        if (!server.waitForReadyRead(Patience))
            qFatal("%s does not start: run scripts/setup tests", qPrintable(program));
    return server.readLine().trimmed();
}

QByteArray outputOf(const QString& program, const QStringList& arguments) {
    QProcess process;
    process.start(program, arguments);
    EXPECT_TRUE(spinUntil([&] { return process.state() == QProcess::NotRunning; }, Patience));
    EXPECT_EQ(process.error(), QProcess::UnknownError) << qPrintable(program);
    EXPECT_EQ(process.exitCode(), 0) << process.readAllStandardError().constData();
    return process.readAllStandardOutput();
}

} // namespace

VirtualDesktop::VirtualDesktop() {
    qputenv("DISPLAY",
            ':' + startServer(display_, "Xvfb",
                              {"-displayfd", "1", "-screen", "0", "1280x800x24", "-nolisten", "tcp", "-noreset",
                               "-r"})); // no key repeats itself because a busy machine lets it go late
    qputenv("QT_QPA_PLATFORM", "xcb");
    qunsetenv("SESSION_MANAGER");
    startServer(manager_, "openbox", {"--startup", "echo ready"});
}

VirtualDesktop::~VirtualDesktop() {
    for (QProcess* server : {&manager_, &display_}) {
        server->terminate();
        server->waitForFinished();
    }
}

void VirtualDesktop::press(const QString& keys) {
    act({"key", keys});
}

void VirtualDesktop::click(const QPoint& onScreen) {
    act({"mousemove", QString::number(onScreen.x()), QString::number(onScreen.y()), "click", "1"});
}

void VirtualDesktop::click(const QWidget* view) {
    click(view->mapToGlobal(view->rect().center()));
}

void VirtualDesktop::act(const QStringList& words) {
    outputOf("xdotool", words);
}

bool VirtualDesktop::open(QWidget* window, const QRect& place) {
    window->setGeometry(place);
    window->show();
    window->activateWindow();
    return spinUntil([&] { return window->windowHandle()->isExposed(); }, Patience) && hasKeyboard(window);
}

bool VirtualDesktop::hasKeyboard(const QWidget* window) {
    const auto isFocused = [&] {
        return outputOf("xdotool", {"getwindowfocus", "-f"}).trimmed().toULongLong() == window->winId();
    };
    return spinUntil([&] { return isFocused() && QApplication::activeWindow() == window; }, 10000);
}

bool VirtualDesktop::isAbove(const QWidget* window, const QWidget* other) {
    const QByteArray fromBelow = outputOf("xprop", {"-root", "_NET_CLIENT_LIST_STACKING"});
    const auto place = [&](const QWidget* one) {
        return fromBelow.indexOf("0x" + QByteArray::number(one->winId(), 16));
    };
    return place(other) >= 0 && place(window) > place(other);
}

} // namespace vela::testing
