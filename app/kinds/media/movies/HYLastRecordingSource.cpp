#include "app/kinds/media/movies/HYLastRecordingSource.h"

#include "app/base/files/HYFileReference.h"
#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/core/show/RecordingNotification.h"
#include "app/core/sources/SourceKind.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

static const bool added =
    addSourceKind<HYLastRecordingSource>("HYLastRecordingSource", "com.nemba.velaCast.sources.lastRecordingSource",
                                         SourceTemplateRecord{.className = "HYLastRecordingSourceTemplate",
                                                              .name = "Last Recording",
                                                              .categoryKey = "Media Source",
                                                              .order = 40,
                                                              .iconType = "HYImageLastRecordingType",
                                                              .helpText = "Will playback the last file recording.",
                                                              .helpTopic = "HYHTSourcesLastRecording"});

void HYLastRecordingSource::setup() {
    HYMoviePlayerSource::setup();
    nameFallback = QStringLiteral("Last Recording");
    setNumberedIcons(HYImageLastRecordingType);
    recordingDidEndObserver_ = NotificationCenter::shared().observe(
        this, HYFileWriterOutputDestinationDidStopNotification, nullptr,
        [this](Notification& notification) {
            const QUrl url =
                notification.userInfo.value(HYFileWriterOutputDestinationDidStopNotificationURLKey).toUrl();
            if (!url.isEmpty() && !isCleanedUp())
                fileReference = make<HYFileReference>(nullptr, url, HYFileReferenceModeAbsolutePath);
        },
        Queue::main());
}

void HYLastRecordingSource::cleanup() {
    HYMoviePlayerSource::cleanup();
    recordingDidEndObserver_.reset();
}

QVariantMap HYLastRecordingSource::dictionaryRepresentation() const {
    QVariantMap dictionary = HYMoviePlayerSource::dictionaryRepresentation();
    dictionary.remove("fileReference");
    return dictionary;
}

} // namespace vela
