#include "app/kinds/writers/playout/HYPlayoutWriterOutputDestination.h"

#include "app/base/shell/LaunchSteps.h"
#include "app/base/shell/diagnostics/HYDiagnostics.h"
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
     .resumes = true});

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
        stopWithError(OutputError::errorWithCode(OutputError::DeviceUnavailable));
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

Result<Ref<HYOutputDispatcher>> HYPlayoutWriterOutputDestination::makeDispatcher() const {
    const auto made = playoutWriter();
    if (!made) return OutputError::errorWithCode(OutputError::FailedToCreateWriter);
    const auto dispatcher = make<HYOutputDispatcher>(context(), videoProvider(), made, audioProviderAudioMix());
    dispatcher->setVideoScalingMode(playoutSettings()->videoScalingMode);
    return dispatcher;
}

void HYPlayoutWriterOutputDestination::begin() {
    if (!verifyStartConditions()) return;
    if (isActive()) return didStart(OutputError::errorWithCode(OutputError::AlreadyActive));
    startRun([this] { return makeDispatcher(); },
             [this](const Result<void>& result) {
                 if (result)
                     playoutDidStart();
                 else if (!result.error().is(OutputError::domain, OutputError::NotActive))
                     logError(result.error());
                 didStart(result.error());
             });
}

void HYPlayoutWriterOutputDestination::playoutDidStart() {
    presentDetails(Details::Status);
    logEvent(QStringLiteral("Started"));
    const auto card = playoutSettings()->device();
    const QString name = card && !card->displayName.isEmpty() ? card->displayName : QStringLiteral("Unknown");
    HYDiagnostics::shared().reportEventWithName("PlayoutStarted", {{"Device", name}});
}

void HYPlayoutWriterOutputDestination::stopWithError(const Error& reason) {
    const auto dispatcher = outputDispatcher();
    if (!dispatcher) return stopRun([this](const Result<void>& result) { didStop(result.error()); });

    QVariantMap usage{{"Duration", dispatcher->secondsRunning()}};
    if (reason) usage["Error"] = reason.localizedDescription();
    presentDetails(Details::Settings);
    stopRun([](const Result<void>&) {});
    logEvent(QStringLiteral("Stopped"));
    HYDiagnostics::shared().reportEventWithName("PlayoutStopped", usage);
    didStop(reason);
}

void HYPlayoutWriterOutputDestination::deviceDidDisappear(const QString& name) {
    logLoss(lostCard, QStringLiteral("The selected device %1 was disconnected from the system.").arg(name),
            "Reconnect the selected device. Select another device if the selected one is no longer available.");
}

} // namespace vela
