#include "app/kinds/writers/recording/HYRecordingManager.h"

#include "app/base/shell/LaunchSteps.h"
#include "app/core/show/LastRecording.h"
#include "app/kinds/writers/recording/HYFileWriterOutputDestination.h"
#include "platform/data/Files.h"
#include "platform/data/UserDefaults.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/MainThread.h"

#include <QFileInfo>

namespace vela {

namespace {

const bool provided = LaunchSteps::provide("RecordingManager", [] { HYRecordingManager::sharedManager(); });

} // namespace

HYRecordingManager& HYRecordingManager::sharedManager() {
    static const auto* shared = new Ref<HYRecordingManager>(make<HYRecordingManager>());
    return **shared;
}

void HYRecordingManager::setup() {
    for (const QVariant& entry :
         listValue(UserDefaults::standard().value(RecentRecordingsKey)).value_or(QVariantList()))
        if (const auto path = stringValue(entry); path && QFileInfo::exists(*path))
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
