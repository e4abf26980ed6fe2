#include "platform/ui/Desktop.h"

#include "platform/data/ChildProcess.h"
#include "platform/data/FileLooks.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Alert.h"
#include "platform/ui/FileIcons.h"

#include <QApplication>
#include <QClipboard>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDesktopServices>
#include <QFileInfo>

namespace vela {

namespace {

DesktopAnswerer& answerer() {
    static DesktopAnswerer answerer;
    return answerer;
}

std::optional<bool> answered(const QString& request, const QStringList& what) {
    return answerer() ? std::optional(answerer()(request, what)) : std::nullopt;
}

bool startsSomething(const QFileInfo& file) {
    if (file.isDir()) return false;
    const QMimeType type = kindOfFile(file.filePath());
    for (const char* program :
         {"application/x-desktop", "application/x-executable", "application/x-sharedlib", "application/x-shellscript",
          "application/x-ms-dos-executable", "application/x-perl", "text/x-python", "application/java-archive"})
        if (type.inherits(program)) return true;
    return false;
}

void tellThatNothingOpens(const QUrl& url) {
    if (!hasDisplay()) return;
    Alert alert = url.isLocalFile() ? Alert(QStringLiteral("No program opens \"%1\".").arg(url.fileName()),
                                            "Install a program for it, and try again.")
                                    : Alert("No web browser could be opened.",
                                            "Install one, or copy the address and open it on another computer.",
                                            {"OK", "Copy Address"});
    alert.beginSheet(nullptr, [url](int response, bool) {
        if (response == Alert::SecondButton) copyToClipboard(url.toString(QUrl::FullyEncoded));
    });
}

// Not through Qt if it can be helped: see `startDetached`. The desktop tells soon when it has no program for that;
// what fails later is a program that the user has seen.
bool openByDesktop(const QUrl& url) {
    const double start = hostSeconds();
    const bool hasStarted = startDetached("xdg-open", {url.toString(QUrl::FullyEncoded)}, [url, start](int status) {
        if (status != 0 && hostSeconds() < start + 10) Queue::main().async([url] { tellThatNothingOpens(url); });
    });
    if (hasStarted || QDesktopServices::openUrl(url)) return true;
    tellThatNothingOpens(url);
    return false;
}

} // namespace

bool openURL(const QUrl& url) {
    if ((url.scheme() != u"http" && url.scheme() != u"https") || url.host().isEmpty()) return false;
    if (auto done = answered("open", {url.toString(QUrl::FullyEncoded)})) return *done;
    return openByDesktop(url);
}

bool openFile(const QString& path) {
    const auto look = [path] {
        const QFileInfo file(path);
        return file.exists() && !startsSomething(file);
    };
    if (!lookAtFile(path, briefPatience, look).value_or(false)) return false;
    if (auto done = answered("open", {path})) return *done;
    return openByDesktop(QUrl::fromLocalFile(QFileInfo(path).absoluteFilePath()));
}

bool revealFiles(const QStringList& paths) {
    QStringList present, urls;
    for (const QString& path : paths) {
        if (presenceOfFile(path) != FilePresence::There) continue;
        present.append(path);
        urls.append(QString::fromLatin1(QUrl::fromLocalFile(QFileInfo(path).absoluteFilePath()).toEncoded()));
    }
    if (present.isEmpty()) return false;
    if (auto done = answered("reveal", present)) return *done;
    if (!hasDisplay()) return false;
    auto show = QDBusMessage::createMethodCall("org.freedesktop.FileManager1", "/org/freedesktop/FileManager1",
                                               "org.freedesktop.FileManager1", "ShowItems");
    show << urls << QString();
    // A file manager that has to start first must not hold up the windows; without one the folder is opened.
    const QUrl folder = QUrl::fromLocalFile(QFileInfo(present.first()).absolutePath());
    auto bus = QDBusConnection::sessionBus();
    if (!bus.isConnected()) return openByDesktop(folder);
    auto* watcher = new QDBusPendingCallWatcher(bus.asyncCall(show), qApp);
    QObject::connect(watcher, &QDBusPendingCallWatcher::finished, watcher, [watcher, folder] {
        if (watcher->isError()) openByDesktop(folder);
        watcher->deleteLater();
    });
    return true;
}

void beep() {
    if (!answered("beep", {})) QApplication::beep();
}

QIcon iconForFile(const QString& path) {
    const auto look = [path] { return kindOfFile(path); };
    return iconForKind(lookAtFile(path, briefPatience, look).value_or(QMimeType()));
}

void copyToClipboard(const QList<DragItem>& items) {
    QApplication::clipboard()->setMimeData(makeDragData(items));
}

void copyToClipboard(const QString& text) {
    copyToClipboard(QList<DragItem>{{{"text", text}}});
}

QList<DragItem> clipboardItems() {
    const QMimeData* data = QApplication::clipboard()->mimeData();
    return data ? dragItems(*data) : QList<DragItem>();
}

DesktopAnswerer setDesktopAnswerer(DesktopAnswerer newAnswerer) {
    return std::exchange(answerer(), std::move(newAnswerer));
}

} // namespace vela
