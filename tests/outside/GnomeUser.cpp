// vela_gnome_user share|cancel|stop|X,Y…: clicks in the session of tests/outside/gnome. "share" picks the display or
// the first window in the portal's dialog and confirms, "stop" ends all sharing in the top bar. Nothing tells when a
// dialog is up, so callers repeat it until it has worked.
#include <QCoreApplication>
#include <QDBusInterface>
#include <QDBusObjectPath>
#include <QDBusReply>
#include <QThread>
#include <linux/input-event-codes.h>

int main(int argc, char** argv) {
    const QCoreApplication application(argc, argv);
    const QString service = "org.gnome.Mutter.RemoteDesktop";
    const QDBusReply<QDBusObjectPath> path =
        QDBusInterface(service, "/org/gnome/Mutter/RemoteDesktop", service).call("CreateSession");
    if (!path.isValid()) qFatal("%s", qPrintable(path.error().message()));
    QDBusInterface session(service, path.value().path(), service + ".Session");
    auto act = [&](const char* method, auto... arguments) {
        session.call(method, arguments...);
        QThread::msleep(100); // a user's pace
    };
    act("Start");
    // Debian 12 has GNOME 43. Newer dialogs are larger, and a second one stands beside the first. The first place is a
    // window's there, the second a display's.
    const QDBusInterface shell("org.gnome.Shell", "/org/gnome/Shell", "org.gnome.Shell");
    const bool isNew = shell.property("ShellVersion").toDouble() >= 44;
    const QMap<QString, QStringList> named{{"share", isNew ? QStringList{"960,495", "960,640", "1295,380", "1245,330"}
                                                           : QStringList{"960,585", "1165,429"}},
                                           {"cancel", {isNew ? "677,330" : "755,429"}},
                                           {"stop", {"1814,16"}}};
    for (const QString& word : application.arguments().mid(1)) {
        for (const QString& place : named.value(word, {word})) {
            act("NotifyPointerMotionRelative", 4000.0, 4000.0); // from the corner that does nothing
            act("NotifyPointerMotionRelative", place.section(',', 0, 0).toDouble() - 1919,
                place.section(',', 1).toDouble() - 1079);
            act("NotifyPointerButton", BTN_LEFT, true);
            act("NotifyPointerButton", BTN_LEFT, false);
        }
    }
    act("Stop");
}
