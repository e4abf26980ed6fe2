#include "app/core/show/HYShowController.h"

#include "app/base/shell/diagnostics/HYDiagnostics.h"
#include "app/core/show/HYShowMetadata.h"
#include "app/core/show/HYShowSettings.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"
#include "platform/threads/ThreadChecks.h"

namespace vela {

HYShowController::HYShowController(const Ref<Show>& show)
    : showSettings(make<HYShowSettings>(show)), showMetadata(make<HYShowMetadata>(show)) {}

void HYShowController::setup() {
    startClockIn(0);
    stateToken_ = showState.observe(
        this, [this](HYLiveState) { stateDidChange(); }, New | Initial);
}

void HYShowController::start(Block startBlock, Block scheduledStopBlock) {
    requireMainThread();
    if (!startBlock) return;
    showStartTimer_ = {};
    if (isOnAir(showState())) return;
    const double countdown = showSettings->startOffset();
    if (showState() != HYLiveState::Off || !(countdown > 0)) return goLive(startBlock, std::move(scheduledStopBlock));

    startClockIn(countdown);
    showStartTimer_ = after(countdown, [=](HYShowController& self) { self.start(startBlock, scheduledStopBlock); });
    showState = HYLiveState::Preview;
    post(HYShowControllerDidStartShowPreviewNotification);
}

void HYShowController::goLive(const Block& startBlock, Block scheduledStopBlock) {
    post(HYShowControllerWillStartShowNotification);
    startBlock();
    startClockIn(0); // first, so that no frame sees a live show with the clock of the one before
    showState = HYLiveState::Live;

    const double duration = showSettings->duration();
    const double livePart = duration - showSettings->startOffset() - showSettings->endOffset();
    if (duration > 0 && scheduledStopBlock && livePart > 0)
        showDurationTimer_ = after(livePart, [scheduledStopBlock](HYShowController&) { scheduledStopBlock(); });
    else if (duration > 0)
        velaLog(LogSources, 7,
                QStringLiteral("Error occurred while starting show with essential show duration %1 and scheduled stop "
                               "block %2. %3:%4")
                    .arg(livePart, 0, 'f')
                    .arg(scheduledStopBlock ? "(block)" : "(null)", __FILE__)
                    .arg(__LINE__));

    post(HYShowControllerDidStartShowNotification);
    HYDiagnostics::shared().reportEventWithName(
        "ShowStarted",
        {{"Duration", QString::number(duration)}, {"Countdown", showSettings->durationCountsDown() ? "1" : "0"}});
}

void HYShowController::stopWithWillStopBlock(const Block& willStopBlock, Block stopBlock) {
    requireMainThread();
    if (!stopBlock) return;
    showStartTimer_ = {};
    showDurationTimer_ = {};
    showEndTimer_ = {};
    if (showState() == HYLiveState::Preview) {
        showState = HYLiveState::Off;
    } else if (showState() == HYLiveState::Live) {
        showEndTimer_ = after(showSettings->endOffset(),
                              [stopBlock](HYShowController& self) { self.stopWithWillStopBlock({}, stopBlock); });
        showState = HYLiveState::LiveShutdown;
        if (willStopBlock) willStopBlock();
    } else {
        post(HYShowControllerWillEndShowNotification);
        stopBlock();
        showState = HYLiveState::Off;
        post(HYShowControllerDidEndShowNotification);
    }
}

void HYShowController::startClockIn(double seconds) {
    hostStartTime_ = hostSeconds() + seconds;
    showStartTime = secondsSince2001(QDateTime::currentDateTimeUtc()) + seconds;
}

double HYShowController::clock() const {
    const double elapsed = hostSeconds() - hostStartTime_;
    if (elapsed < 0) return 1 - elapsed;
    if (elapsed > 0 && showSettings->durationCountsDown())
        return showSettings->duration() - showSettings->startOffset() - elapsed + 1;
    return elapsed;
}

void HYShowController::notifyShowTimerChanged() {
    requireMainThread();
    willChangeValueForKey("showTimer");
    didChangeValueForKey("showTimer");
}

void HYShowController::stateDidChange() {
    post(HYShowControllerShowStateDidChangeNotification);
    notifyShowTimerChanged();
    tick_ = {};
    if (showState() == HYLiveState::Off) return;
    tick_ = Timer(Queue::main(), Seconds(1), [weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->notifyShowTimerChanged();
    });
}

Timer HYShowController::after(double seconds, std::function<void(HYShowController&)> block) {
    return Timer::once(Queue::main(), Seconds(std::max(seconds, 0.0)), [weak = weakOf(this), block = std::move(block)] {
        if (const auto self = weak.lock()) block(*self);
    });
}

void HYShowController::post(const QString& name) {
    NotificationCenter::shared().post(name, this);
}

QVariantMap HYShowController::dictionaryRepresentation() const {
    return {{"showSettings", showSettings->dictionaryRepresentation()},
            {"showMetadata", showMetadata->dictionaryRepresentation()}};
}

void HYShowController::restoreFromDictionaryRepresentation(const QVariantMap& dictionary) {
    requireMainThread();
    if (const auto stored = mapValue(dictionary.value("showSettings")))
        showSettings->fillWithDictionaryRepresentation(*stored);
    if (const auto stored = mapValue(dictionary.value("showMetadata")))
        showMetadata->fillWithDictionaryRepresentation(*stored);
}

void HYShowController::cleanup() {
    requireMainThread();
    stateToken_.reset();
    for (Timer* timer : {&showStartTimer_, &showDurationTimer_, &showEndTimer_, &tick_}) *timer = {};
}

} // namespace vela
