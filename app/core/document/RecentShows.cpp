#include "app/core/document/RecentShows.h"

#include "app/core/document/HYDocumentController.h"
#include "app/core/document/ShowPackage.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Queue.h"

#include <QDateTime>
#include <QFile>

namespace vela {

namespace {

const QString RecentDocumentsKey = QStringLiteral("HYRecentDocuments");
constexpr int MostRecentDocuments = 10;

void store(const QStringList& paths) {
    UserDefaults::standard().setValue(RecentDocumentsKey, toVariant(paths));
    NotificationCenter::shared().post(HYDocumentControllerRecentDocumentsDidChangeNotification,
                                      &HYDocumentController::sharedDocumentController());
}

} // namespace

QList<QUrl> RecentShows::urls() {
    QList<QUrl> urls;
    for (const QString& path : UserDefaults::standard().value(RecentDocumentsKey).toStringList())
        urls.append(QUrl::fromLocalFile(path));
    return urls;
}

// The list of recent shows tells when each was open last. A volume notes by itself only some of the readings.
void RecentShows::note(const QUrl& url) {
    const ShowPackage package(url.toLocalFile());
    Queue::global(Queue::Quality::Utility).async([path = package.documentPath()] { // its disk may be busy
        if (QFile file(path); file.open(QIODevice::ReadOnly))
            file.setFileTime(QDateTime::currentDateTime(), QFileDevice::FileAccessTime);
    });
    QStringList paths = UserDefaults::standard().value(RecentDocumentsKey).toStringList();
    paths.prepend(package.path());
    paths.removeDuplicates();
    store(paths.mid(0, MostRecentDocuments));
}

void RecentShows::clear() {
    store({});
}

} // namespace vela
