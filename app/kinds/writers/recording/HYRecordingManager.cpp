#include "app/kinds/writers/recording/HYRecordingManager.h"

#include "app/base/shell/LaunchSteps.h"
#include "app/core/show/LastRecording.h"
#include "app/kinds/writers/recording/HYFileWriterOutputDestination.h"
#include "platform/data/FileLooks.h"
#include "platform/data/Files.h"
#include "platform/data/UserDefaults.h"
#include "platform/data/Values.h"
#include "platform/media/CutOffMovie.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Alert.h"

#include <QFileInfo>
#include <cerrno>

namespace vela {

namespace {

const QString openKey = QStringLiteral("HYOpenRecordings");

void tellOfCutOffRecordings(const QStringList& names) {
    velaLog(LogRecording, 1, "Completed what was recorded when velaCast ended: " + names.join(", "));
    if (!hasDisplay()) return;
    Alert("velaCast ended while it was recording.",
          "What was recorded until then is whole, and in the list of recent recordings:\n\n" + names.join("\n"))
        .beginSheet(nullptr, [](int, bool) {});
}

const bool provided = LaunchSteps::provide("RecordingManager", [] { HYRecordingManager::sharedManager(); });

} // namespace

HYRecordingManager& HYRecordingManager::sharedManager() {
    static const auto* shared = new Ref<HYRecordingManager>(make<HYRecordingManager>());
    return **shared;
}

void HYRecordingManager::setup() {
    for (const QVariant& entry :
         listValue(UserDefaults::standard().value(RecentRecordingsKey)).value_or(QVariantList()))
        if (const auto path = stringValue(entry); path && presenceOfFile(*path) != FilePresence::Missing)
            recordings_.append(QUrl::fromLocalFile(*path));
    changeToken_ = recordings_.observe(this, [this](const Change&) { store(); });
    recordingDidEndObserver_ = NotificationCenter::shared().observe(
        this, HYFileWriterOutputDestinationDidStopNotification, nullptr,
        [this](Notification& told) {
            const QUrl url = told.userInfo.value(HYFileWriterOutputDestinationDidStopNotificationURLKey).toUrl();
            if (url.isLocalFile()) recordings_.insert(0, url);
        },
        dispatch_async_to_main_if_needed);
    recordingDidMoveObserver_ =
        NotificationCenter::shared().observe(this, HYRecordingDidMoveNotification, nullptr, [this](Notification& told) {
            const auto place = recordings_().indexOf(told.userInfo.value(HYRecordingFormerURLKey).toUrl());
            recordings_.replace(int(place), told.userInfo.value(HYRecordingNewURLKey).toUrl());
        });
    completeCutOffRecordings();
}

void HYRecordingManager::recordingDidBegin(const QUrl& url) {
    UserDefaults::standard().updateValue(
        openKey, [path = url.toLocalFile()](const QVariant& stored) { return QVariant(stored.toList() << path); });
}

void HYRecordingManager::recordingDidEnd(const QUrl& url) {
    UserDefaults::standard().updateValue(openKey, [path = url.toLocalFile()](const QVariant& stored) {
        QVariantList paths = stored.toList();
        paths.removeOne(path);
        return paths.isEmpty() ? QVariant() : QVariant(paths);
    });
}

void HYRecordingManager::completeCutOffRecordings() {
    const QVariantList paths = listValue(UserDefaults::standard().value(openKey)).value_or(QVariantList());
    if (paths.isEmpty()) return;
    Queue::global(Queue::Quality::Utility).async([self = refOf(this), paths] {
        QStringList completed;
        QVariantList looked;
        for (const QVariant& path : paths) {
            const auto done = completeCutOffMovie(path.toString());
            if (done && *done) completed.prepend(path.toString());
            if (!done && done.error().is(PosixErrorDomain, EBUSY)) continue; // another instance records it
            looked.append(path);
            if (!done) velaLog(LogRecording, 1, "A recording was cut off: " + done.error().localizedDescription());
        }
        Queue::main().async([self, looked, completed] {
            for (const QVariant& path : looked) self->recordingDidEnd(QUrl::fromLocalFile(path.toString()));
            for (const QString& path : completed)
                if (const QUrl url = QUrl::fromLocalFile(path); !self->recordings_.contains(url))
                    self->recordings_.insert(0, url);
            if (!completed.isEmpty()) tellOfCutOffRecordings(completed);
        });
    });
}

Result<void> HYRecordingManager::moveRecordingToTrash(const QUrl& url) {
    if (QFileInfo::exists(url.toLocalFile()))
        if (auto moved = moveToTrash(url.toLocalFile()); !moved) return moved;
    removeEntry(url);
    return {};
}

void HYRecordingManager::store() const {
    QVariantList paths;
    for (const QUrl& url : recordings_()) paths.append(url.toLocalFile());
    UserDefaults::standard().setValue(RecentRecordingsKey, paths);
}

} // namespace vela
