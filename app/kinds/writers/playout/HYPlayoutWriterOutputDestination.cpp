#include "app/kinds/writers/playout/HYPlayoutWriterOutputDestination.h"

#include "app/base/shell/LaunchSteps.h"
#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/core/outputs/HYOutputDestinationError.h"
#include "libs/mediawriters/decklink/NMMOBDDLWriter.h"
#include "platform/vendors/decklink/DeckLinkDeviceBrowser.h"

namespace vela {

namespace {

using OutputError = HYOutputDestinationError;

const QString lostCard = QStringLiteral("card"); // a subject of troubles

const bool added = addOutputKind<HYPlayoutWriterOutputDestination>(
    {.representedType = "HYPlayoutWriterOutputDestination",
     .typeIdentifier = "com.nemba.velaCast.outputDestination.blackmagicDesign",
     .outputType = HYShowStateProvider::Playout,
     .typeDescription = "Blackmagic Design",
     .settingsKey = "playbackSettings",
     .name = "Blackmagic Design",
     .categoryKey = "bbbb Playout",
     .iconType = HYImageBMDOutputType,
     .helpText = "Plays the program or one source out through a DeckLink card.",
     .helpTopic = "HYHTOutputDestinationsBMD",
     .unavailableReason = DeckLinkDriver::unavailableReason,
     .resumes = true,
     .usageName = "Playout"});

const bool provided =
    LaunchSteps::provide("DeckLinkBrowser",
                         [] {
                             if (DeckLinkDriver::shared()) DeckLinkDeviceBrowser::sharedRecordBrowser().start();
                         }) &&
    LaunchSteps::provide("DeckLinkBrowserStop", [] { DeckLinkDeviceBrowser::sharedRecordBrowser().stop(); });

} // namespace

Ref<HYOutputDestinationSettings> HYPlayoutWriterOutputDestination::makeSettings() {
    const auto made = make<HYPlayoutSettings>(context(), videoProvider(), audioProvider());
    made->setDelegate(weakOf(this));
    return made;
}

void HYPlayoutWriterOutputDestination::didJoinShow() {
    HYWriterOutputDestination::didJoinShow();
    cardWatch_ = playoutSettings()->observe(this, "device", [this](const Change&) {
        troubles->withdraw(lostCard); // it is back, or another one is chosen
        if (playoutSettings()->ready()) return;
        if (const auto card = playoutSettings()->device(); card && isActive())
            logError(QStringLiteral("The playout has ended, as %1 was disconnected.").arg(card->displayName),
                     "Start it again.");
        stop(OutputError::errorWithCode(OutputError::DeviceUnavailable));
    });
}

void HYPlayoutWriterOutputDestination::willLeaveShow() {
    cardWatch_.reset();
    HYWriterOutputDestination::willLeaveShow();
}

// ---- Running

Ref<NMMOWriter> HYPlayoutWriterOutputDestination::playoutWriter() const {
    const auto own = playoutSettings();
    const auto card = own->deckLinkDevice();
    if (!card) return nullptr;
    (void)card->setPlaybackActiveVideoFormatDescription(own->videoFormatDescription);
    (void)card->setPlaybackActiveAudioFormatDescription(own->audioFormatDescription);
    if (!card->setPlaybackActiveKeyingMode(own->keyingMode, 1.0))
        (void)card->setPlaybackActiveKeyingMode(DeckLinkKeyingModeNone, 1.0);

    const auto made = make<NMMOBDDLWriter>(card);
    made->setDoScheduledPlayback(true);
    made->setVideoFormatDescription(own->videoFormatDescription);
    made->setAudioFormatDescription(own->audioFormatDescription);
    return made;
}

Result<Ref<HYOutputDispatcher>> HYPlayoutWriterOutputDestination::dispatcherForRun() {
    const auto made = playoutWriter();
    if (!made) return OutputError::errorWithCode(OutputError::FailedToCreateWriter);
    const auto dispatcher = make<HYOutputDispatcher>(context(), videoProvider(), made, audioProvider());
    dispatcher->setVideoScalingMode(playoutSettings()->videoScalingMode);
    return dispatcher;
}

QVariantMap HYPlayoutWriterOutputDestination::usageAtStart() const {
    const auto card = playoutSettings()->device();
    return {{"Device", card && !card->displayName.isEmpty() ? card->displayName : QStringLiteral("Unknown")}};
}

void HYPlayoutWriterOutputDestination::deviceDidDisappear(const QString& name) {
    logLoss(lostCard, QStringLiteral("The selected device %1 was disconnected from the system.").arg(name),
            "Reconnect the selected device. Select another device if the selected one is no longer available.");
}

} // namespace vela
