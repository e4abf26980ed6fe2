/*
 * Prepares Qt and the log, creates the application and its delegate, and runs the event loop.
 */
#include "controls/HYTheme.h"
#include "foundation/NMLog.h"
#include "launch/HYAppDelegate.h"
#include "launch/HYApplication.h"
#include "launch/LogSetup.h"

#include <cstdio>

using namespace vela;

namespace {

bool hasWindowSystem() {
    return !qEnvironmentVariableIsEmpty("DISPLAY") || !qEnvironmentVariableIsEmpty("WAYLAND_DISPLAY");
}

} // namespace

int main(int argc, char** argv) {
    QCoreApplication::setApplicationName("velaCast");
    QCoreApplication::setOrganizationName("nemba");
    QCoreApplication::setAttribute(
        Qt::AA_ShareOpenGLContexts); // the web engine needs it before the application is made
    if (!hasWindowSystem() && qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM")) {
        // Qt chooses its platform when the application is constructed, so this must be set before;
        // a value given by the user is left alone.
        qputenv("QT_QPA_PLATFORM", "offscreen");
        std::fputs("velaCast: there is no display, so it runs without windows.\n", stderr);
    }
    openLog();
    int result;
    {
        // The block destroys the delegate, then the application, before the log closes, so their
        // last steps can still write to it.
        HYApplication application(argc, argv);
        const QStringList wanted = application.arguments().mid(1);
        if (application.handOver(wanted)) return 0;
        HYTheme::sharedTheme().applyToApplication();
        HYAppDelegate delegate(application);
        // Comes before finishLaunching, whose "DeliverURLs" step calls resumeOpening.
        application.open(wanted);
        delegate.finishLaunching();
        result = application.exec();
    }
    NMLogClose();
    return result;
}
