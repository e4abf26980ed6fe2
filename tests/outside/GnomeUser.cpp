// vela_gnome_user share|cancel|X,Y…: clicks in the session of tests/outside/gnome. "share" picks the display in the
// portal's dialog and confirms. Nothing tells when a dialog is up, so callers repeat it until it has worked.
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
    const QMap<QString, QStringList> named{{"share", {"960,569", "1165,413"}}, {"cancel", {"755,413"}}};
    for (const QString& word : application.arguments().mid(1)) {
        for (const QString& place : named.value(word, {word})) {
            act("NotifyPointerMotionRelative", -4000.0, -4000.0);
            act("NotifyPointerMotionRelative", place.section(',', 0, 0).toDouble(), place.section(',', 1).toDouble());
            act("NotifyPointerButton", BTN_LEFT, true);
            act("NotifyPointerButton", BTN_LEFT, false);
        }
    }
    act("Stop");
}
