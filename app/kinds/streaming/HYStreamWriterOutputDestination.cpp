#include "app/kinds/streaming/HYStreamWriterOutputDestination.h"

#include "app/base/shell/diagnostics/HYDiagnostics.h"
#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/core/outputs/HYOutputDestinationError.h"
#include "app/core/outputs/UserStops.h"
#include "app/core/show/Show.h"
#include "app/kinds/streaming/HardwareEncoderCheck.h"
#include "app/kinds/streaming/services/PublicURLSubmission.h"
#include "libs/accounts/NMAccountManager.h"
#include "libs/accounts/protocols/AccountUses.h"
#include "libs/mediawriters/rtmp/NMMORTMPWriter.h"
#include "libs/mediawriters/rtmp/RtmpStream.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"

namespace vela {

namespace {

using Failure = HYOutputDestinationError;

constexpr Seconds reconnectDelay(1);
constexpr Seconds servicePatience(60); // for preparing a stream, and for ending it
constexpr Seconds closingPatience(3);  // for the connection before

const bool added = addOutputKind<HYStreamWriterOutputDestination>(
    {.representedType = "HYStreamWriterOutputDestination",
     .typeIdentifier = "com.nemba.velaCast.outputDestination.liveStreaming",
     .outputType = HYShowStateProvider::Stream,
     .typeDescription = "Live Streaming",
     .settingsKey = "streamSettings",
     .name = "Live Streaming",
     .categoryKey = "cccc Writer",
     .iconType = HYImageStreamOutputType,
     .helpText = "Streams the show live to a streaming service or an RTMP server.",
     .otherWords = "go live youtube twitch facebook instagram tiktok vimeo stream key broadcast internet web",
     .helpTopic = "HYHTOutputDestinationsStream",
     .prepare = [](HYOutputDestination& output) {
         static_cast<HYStreamWriterOutputDestination&>(output).streamSettings()->naggUserAboutStreamSharing = true;
     }});

QString hostOf(const QString& address) {
    if (address.isEmpty()) return "";
    const QString host = streamServerUrl(address).host();
    return host.isEmpty() ? QStringLiteral("unkown") : host;
}

const QString adviceOnSpeed = QStringLiteral("Please reduce frame rate and/or frame size.");

QString droppedText(const NMMOWriterStatisticsDictionary& statistics) {
    return QString::asprintf("Dropped FPS (%.1f) ", statistics.inputFrameRate());
}

} // namespace

void HYStreamWriterOutputDestination::setup() {
    HYWriterOutputDestination::setup();
    auto& center = NotificationCenter::shared();
    runTokens_.push_back(center.observe(this, AccountUsesNotification, nullptr, [this](Notification& asked) {
        if (service_ && asked.sender == service_->account) asked.userInfo[title()] = true;
    }));
    runTokens_.push_back(center.observe(this, UserWillStopNotification, nullptr, [this](Notification& told) {
        const bool isMeant = told.sender.get() == this || told.sender == context()->document();
        if (service_ && isMeant) service_->isStoppedByUser = true;
    }));
    runTokens_.push_back(observe(this, "settings.selectedStreamingService.openBroadcast", New, [this](const Change&) {
        dispatch_async_to_main_if_needed([self = refOf(this)] { self->tellOpenBroadcast(); });
    }));
    debugToken_ = debugMode.observe(this, [this](bool isOn) {
        if (const auto writer = streamWriter(); writer && isOn) writer->debugSimulateDisconnectFromRemotePeer();
    });
}

void HYStreamWriterOutputDestination::tellOpenBroadcast() {
    const auto service = streamSettings()->selectedStreamingService();
    if (!service || service->openBroadcast().isEmpty()) return troubles->withdraw("broadcast");
    troubles->tell("broadcast", {.text = QStringLiteral("“%1” is still open").arg(service->openBroadcast()),
                                 .weight = Trouble::Weight::Note,
                                 .advice = "Viewers wait for the next stream. What has ended can't be opened again.",
                                 .remedy = "End Broadcast",
                                 .mend = [weak = weakOf(service.get())] {
                                     if (const auto present = weak.lock()) present->endOpenBroadcast();
                                 }});
}

Ref<HYOutputDestinationSettings> HYStreamWriterOutputDestination::makeSettings() {
    return make<HYStreamWriterOutputDestinationSettings>(context(), videoProvider(), audioProvider());
}

// Follows the accounts, as its pane does once it was opened. One that was removed and added again is another one.
void HYStreamWriterOutputDestination::didJoinShow() {
    HYWriterOutputDestination::didJoinShow();
    const auto follow = [this](const Change&) {
        Queue::main().async([weak = weakOf(this)] {
            if (const auto self = weak.lock()) self->streamSettings()->updateStreamingServices();
        });
    };
    accountsToken_ = NMAccountManager::shared().accounts.observe(this, follow, New | Initial);
}

void HYStreamWriterOutputDestination::willLeaveShow() {
    accountsToken_.reset();
    HYWriterOutputDestination::willLeaveShow();
}

void HYStreamWriterOutputDestination::willCleanUp() {
    stopExpecting();
    debugToken_.reset();
    HYWriterOutputDestination::willCleanUp();
}

Ref<HYStreamWriterOutputDestinationSettings> HYStreamWriterOutputDestination::streamSettings() const {
    return std::static_pointer_cast<HYStreamWriterOutputDestinationSettings>(settings());
}

Ref<NMMORTMPWriter> HYStreamWriterOutputDestination::streamWriter() const {
    return std::static_pointer_cast<NMMORTMPWriter>(writer());
}

std::optional<HYLiveState> HYStreamWriterOutputDestination::runningState() const {
    if (!service_) return std::nullopt;
    if (streamIsStoppingNormally_) return HYLiveState::LiveShutdown;
    return outputDispatcher() ? HYLiveState::Live : HYLiveState::LiveStartup;
}

auto HYStreamWriterOutputDestination::expect(Seconds patience, Answer next) -> Answer {
    stopExpecting();
    const auto answer = [weak = weakOf(this), step = step_, next = std::move(next)](bool succeeded) {
        dispatch_async_to_main_if_needed([weak, step, next, succeeded] {
            const auto self = weak.lock();
            if (!self || self->step_ != step) return;
            self->stopExpecting();
            next(succeeded);
        });
    };
    stepTimer_ = Timer::once(Queue::main(), patience, [answer] { answer(false); });
    return answer;
}

void HYStreamWriterOutputDestination::stopExpecting() {
    ++step_;
    stepTimer_.cancel();
}

void HYStreamWriterOutputDestination::begin() {
    if (!verifyStartConditions()) return;
    if (service_) return didStart(Failure::errorWithCode(Failure::AlreadyActive));
    service_ = streamSettings()->selectedStreamingService();
    service_->isStoppedByUser = false;
    service_->publicURLHasBeenSubmitted = false;
    startFromReconnect(false);
}

// Once the service has named it: until then the address of the stream before may stand there.
void HYStreamWriterOutputDestination::followPublicURL() {
    broadcastURLToken_ = service_->streamRTMPSettings->broadcastServerUrlString.observe(
        this, [service = service_](const QString&) { submitPublicStreamingURLNow(*service); }, New | Initial);
}

void HYStreamWriterOutputDestination::startFromReconnect(bool isReconnect) {
    // Told in the words of the platform, if it has refused something.
    const auto refusal = std::make_shared<Error>(Failure::errorWithCode(Failure::NoURL));
    // A reconnect can do with what the service had before.
    const Answer prepared =
        expect(servicePatience, [this, isReconnect, before = chosenUrl(), refusal](bool isPrepared) {
            if (!isPrepared && !isReconnect) return didFailToConnect(*refusal);
            if (!isReconnect) followPublicURL();
            if (const QUrl url = chosenUrl(); !isReconnect || url != before) url_ = url;
            if (closingWriters_ == 0) return connect();
            // A server refuses a key that is still in use.
            whenWritersAreClosed_ = std::bind(expect(closingPatience, [this](bool) { connect(); }), true);
        });
    const uint64_t step = step_;
    streamSettings()->startUpStreaming = true;
    updateLiveState();
    if (step != step_) return;
    service_->prepareForStreamingAutomaticReconnect(isReconnect, [prepared, refusal](const Error& error) {
        if (const QString reason = error.localizedDescription(); error && !reason.isEmpty())
            *refusal = Error::describing(refusal->domain(), refusal->code(), reason);
        prepared(!error);
    });
}

QUrl HYStreamWriterOutputDestination::chosenUrl() const {
    const auto video = service_->streamAdvancedSettings()->videoDataSettings();
    return service_->streamRTMPSettings->createRTMPUrlWithVideoDataRateValue(video->videoDataRate);
}

void HYStreamWriterOutputDestination::connect() {
    startRun([this] { return makeDispatcher(); },
             [this, step = step_](const Result<void>& result) {
                 if (step == step_) result ? didConnect() : didFailToConnect(result.error());
             });
}

Result<Ref<HYOutputDispatcher>> HYStreamWriterOutputDestination::makeDispatcher() const {
    const auto encoder = service_->streamAdvancedSettings();
    const auto video = encoder->videoDataSettings();
    if (url_.isEmpty()) return Failure::errorWithCode(Failure::NoURL);
    const auto writer = NMMORTMPWriter::create(url_);
    if (!writer) {
        const Error failed = Failure::errorWithCode(Failure::FailedToCreateWriter);
        QVariantMap userInfo = failed.userInfo();
        userInfo[ErrorFailureReasonKey] = writer.error().localizedDescription();
        return Error(failed.domain(), failed.code(), userInfo);
    }
    video->configureWriter(**writer);
    if (isHardwareEncoderDisabled()) {
        logMessage(QStringLiteral("Disabling H264 Hardware Encoder"));
        (*writer)->setEnableHardwareEncoder(false);
    }
    encoder->audioDataSettings->configureWriter(**writer, HYAudioEncoderSettings::aac);
    const auto dispatcher =
        make<HYStreamOutputDispatcher>(context(), videoProvider(), *writer, audioProviderAudioMix());
    dispatcher->setFrameRateOption(video->frameRateOption);
    return dispatcher;
}

void HYStreamWriterOutputDestination::didConnect() {
    streamSettings()->startUpStreaming = false;
    presentDetails(Details::Status);
    clearNeedsUserIntervention(); // what was said of the lost connection
    isReconnecting() ? logWarning(QStringLiteral("Reconnected to RTMP host.")) : logEvent(QStringLiteral("Started"));
    isReconnecting = false;
    service_->streaming = true;
    reportStart(writer()->statisticsDictionary().encoderHardwareAccelerated() ? "HardwareEncoder" : "SoftwareEncoder");
    didStart({});
}

void HYStreamWriterOutputDestination::didFailToConnect(const Error& error) {
    streamSettings()->startUpStreaming = false;
    // A server that stays away for an hour is told of once, not every second.
    const bool isNews = std::exchange(lastFailure_, error) != error;
    if (isNews) {
        const QString why = (error.localizedDescription() + ' ' + error.localizedFailureReason()).trimmed();
        logError(QStringLiteral("Failed to %1: %2").arg(isReconnecting() ? "reconnect" : "connect", why), {});
        reportStart("unsuccessfulStreamingStart");
    }
    if (!isReconnecting() || !streamSettings()->shouldSelectedStreamingServiceAutomaticallyReconnect())
        return endStream(false, [this, error] { didStart(error); });
    scheduleReconnect();
    if (isNews) didStart(error);
}

void HYStreamWriterOutputDestination::scheduleReconnect() {
    expect(reconnectDelay, [this](bool) { startFromReconnect(true); });
}

void HYStreamWriterOutputDestination::outputDispatcherDidFinishWithError(HYOutputDispatcher& dispatcher,
                                                                         const Error& error) {
    if (outputDispatcher().get() != &dispatcher) {
        if (isStarting()) HYWriterOutputDestination::outputDispatcherDidFinishWithError(dispatcher, error);
        return;
    }
    const auto own = streamSettings();
    const QString lost = "RTMP connection lost: " + (error ? error.localizedDescription() : "Unknown error.");
    if (!error || !own->shouldSelectedStreamingServiceAutomaticallyReconnect()) {
        logError(lost, QStringLiteral("Consider activating automatic reconnect."));
        return stop();
    }
    const int count = own->automaticReconnectionCounter() + 1;
    own->automaticReconnectionCounter = count;
    velaLog(LogStreaming, 2,
            QStringLiteral("outputDispatcherDidFinishWithError Automatic Reconnect #%1 because of error %2")
                .arg(count)
                .arg(error.localizedDescription()));
    logError(lost, QStringLiteral("Trying to reconnect... (%1)").arg(count));
    stopWithError(error, true);
}

void HYStreamWriterOutputDestination::stopWithError(const Error& reason) {
    const Error notActive = Failure::errorWithCode(Failure::NotActive);
    if (outputDispatcher()) return stopWithError(reason, false);
    if (!service_ || (isEnding_ && !isReconnecting())) return didStop(notActive);
    if (isReconnecting()) // else the row would go on to promise a reconnect
        logError(QStringLiteral("Stopped while the connection was lost"),
                 QStringLiteral("Start it again when the server answers."));
    endStream(false, [this, notActive, wasFirstStart = !isReconnecting()] {
        if (wasFirstStart) didStart(notActive);
        didStop(notActive);
    });
}

void HYStreamWriterOutputDestination::stopWithError(const Error& reason, bool pendingReconnect) {
    QVariantMap usage{{"Duration", outputDispatcher->secondsRunning()}};
    if (reason) usage["Error"] = reason.localizedDescription();
    streamIsStoppingNormally_ = true;
    endStream(pendingReconnect, [this, reason, usage] {
        logEvent(QStringLiteral("Stopped"));
        HYDiagnostics::shared().reportEventWithName("StreamingStopped", usage);
        didStop(reason);
    });
}

void HYStreamWriterOutputDestination::endStream(bool pendingReconnect, Block ended) {
    const Answer answer = expect(servicePatience, [this, pendingReconnect, ended](bool) {
        isEnding_ = streamIsStoppingNormally_ = false;
        pendingReconnect ? scheduleReconnect() : service_.reset();
        updateLiveState();
        ended();
    });
    const uint64_t step = step_;
    isEnding_ = true;
    lastFailure_ = {};
    isReconnecting = pendingReconnect;
    streamSettings()->startUpStreaming = false;
    if (!pendingReconnect) {
        presentDetails(Details::Settings);
        broadcastURLToken_.reset();
        service_->streaming = false;
        streamSettings()->automaticReconnectionCounter = 0;
    }
    ++closingWriters_;
    stopRun([weak = weakOf(this)](const Result<void>&) {
        const auto self = weak.lock();
        if (!self || --self->closingWriters_ > 0) return;
        if (const Block waiting = std::exchange(self->whenWritersAreClosed_, {})) waiting();
    });
    if (step == step_)
        service_->endStreamWithPendingReconnect(pendingReconnect, [answer](const Error&) { answer(true); });
}

void HYStreamWriterOutputDestination::lookAfterRun() {
    HYWriterOutputDestination::lookAfterRun();
    troubles->tell("network", troubleWithNetwork());
}

Trouble HYStreamWriterOutputDestination::troubleWithNetwork() const {
    const auto writer = streamWriter();
    if (!writer) return {};
    const auto& statistics = writer->statisticsDictionary();
    const auto waiting = writer->writer()->getBufferSizeData();
    if (!waiting.isEmpty() && waiting.last() > 0 && writer->writer()->currentStreamRate() == 0)
        return {.text = "Nothing gets through.", .weight = Trouble::Weight::Error};
    switch (StreamState(statistics.NSUIntergerForKey(kNMMOStatisticStreamState))) {
    case StreamState::Normal:
        return {};
    case StreamState::RateAdjusted: // comes and goes on a thin line
        return {.text = "Adjusted data rate due to low internet bandwidth.",
                .weight = Trouble::Weight::Note,
                .advice = adviceOnSpeed};
    case StreamState::FramesDropped:
        return {.text = droppedText(statistics) + "due to low internet bandwidth.",
                .weight = Trouble::Weight::Error,
                .advice = adviceOnSpeed};
    }
    return {};
}

Trouble HYStreamWriterOutputDestination::troubleWithSpeed() const {
    const auto writer = streamWriter();
    if (!writer || writer->statisticsDictionary().NSUIntergerForKey(kNMMOStatisticStreamEncoderState) == 0) return {};
    return {.text = droppedText(writer->statisticsDictionary()) + "because encoder too slow.",
            .weight = Trouble::Weight::Error,
            .advice = adviceOnSpeed};
}

void HYStreamWriterOutputDestination::reportStart(const QString& encoderType) const {
    const auto encoder = service_->streamAdvancedSettings();
    const auto video = encoder->videoDataSettings();
    const QString profileLevel = video->videoHProfileLevelName;
    HYDiagnostics::shared().reportEventWithName(
        "StreamingStarted",
        {{"VideoBitrate", QString::number(video->videoDataRate())},
         {"AudioBitrate", QString::number(encoder->audioDataSettings->audioDataRate())},
         {"VideoSize", QStringLiteral("%1 x %2").arg(video->videoSizeWidth()).arg(video->videoSizeHeight())},
         {"KeyframeInterval", QString::number(video->videoKeyFrameInterval(), 'f', 0)},
         {"ProfileLevel", profileLevel.isEmpty() ? "Auto" : profileLevel},
         {"StreamingHost", hostOf(service_->streamRTMPSettings->ingestServerUrlString)},
         {"BroadcastHost", hostOf(service_->streamRTMPSettings->broadcastServerUrlString)},
         {"EncoderType", encoderType}});
}

} // namespace vela
