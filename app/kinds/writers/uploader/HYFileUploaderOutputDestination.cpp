#include "app/kinds/writers/uploader/HYFileUploaderOutputDestination.h"

#include "app/base/uikit/controls/images/NumberedImages.h"

namespace vela {

static const bool added = addOutputKind<HYFileUploaderOutputDestination>(
    {.representedType = "HYFileUploaderOutputDestination",
     .typeIdentifier = "com.nemba.velaCast.outputDestination.fileUploader",
     .outputType = HYShowStateProvider::FileUploader,
     .typeDescription = "Uploads the last recorded file to a file storage service.",
     .settingsKey = "fileUploaderSettings",
     .name = "Last Recording Uploader",
     .categoryKey = "cccc File Uploader",
     .iconType = HYImageFileUploaderOutputType,
     .helpText = "Uploads the last file recording to a file storage service.",
     .otherWords = "copy send vimeo server",
     .helpTopic = "HYHTOutputDestinationsFileUploader"});

Ref<HYOutputDestinationSettings> HYFileUploaderOutputDestination::makeSettings() {
    const auto own = make<HYFileUploaderSettings>(refOf(this));
    own->uploadDidEnd = [weak = weakOf(this)](const Error& error) {
        if (const auto self = weak.lock()) self->uploadDidEnd(error);
    };
    return own;
}

Ref<HYFileUploaderSettings> HYFileUploaderOutputDestination::fileUploaderSettings() const {
    return std::static_pointer_cast<HYFileUploaderSettings>(settings());
}

QString HYFileUploaderOutputDestination::errorRecoveryMessage() const {
    return QStringLiteral("Make sure that the selected destination is avaialble.");
}

std::optional<HYLiveState> HYFileUploaderOutputDestination::runningState() const {
    return fileUploaderSettings()->isUploading() ? std::optional(HYLiveState::Live) : std::nullopt;
}

void HYFileUploaderOutputDestination::begin() {
    if (isActive()) return;
    // The folder was there when the button to start was offered: its volume has been taken away.
    if (isInShow() && !isReadyToGoLive() && liveState() == HYLiveState::Preview)
        return logError(QStringLiteral("The destination is not there any more."), errorRecoveryMessage());
    if (!verifyStartConditions()) return;
    if (fileUploaderSettings()->lastRecordingURL().isEmpty())
        logWarning(QStringLiteral("There is no recording yet. Start the upload when one has ended."));
    if (!fileUploaderSettings()->start()) return;
    logEvent(QStringLiteral("Started"));
    presentDetails(Details::Status);
    updateLiveState();
}

void HYFileUploaderOutputDestination::stopWithError(const Error& reason) {
    if (!verifyStopConditions()) return;
    fileUploaderSettings()->stop();
    logEvent(QStringLiteral("Stopped"));
    didStop(reason);
}

void HYFileUploaderOutputDestination::uploadDidEnd(const Error& error) {
    if (error) logError(error);
    if (fileUploaderSettings()->uploadSucceeded()) clearNeedsUserIntervention();
    presentDetails(Details::Settings);
    updateLiveState();
}

} // namespace vela
