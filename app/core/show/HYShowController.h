#pragma once

#include "app/base/shell/events/Troubles.h"
#include "app/base/uikit/values/HYLiveState.h"
#include "platform/object/Property.h"
#include "platform/threads/Queue.h"

namespace vela {

class HYShowMetadata;
class HYShowSettings;
class Show;

// Whether a show is off, counts down to its start, is live or runs out, and since when. It says when things are to be
// started and stopped; what those are, the blocks know. Main thread; state and clock may be read on any.
class HYShowController : public Object {
public:
    explicit HYShowController(const Ref<Show>& show);

    const Ref<HYShowSettings> showSettings;
    const Ref<HYShowMetadata> showMetadata;
    // Of the show as a whole.
    Property<Ref<Troubles>> troubles{this, "troubles", make<Troubles>()};
    // Preview is the countdown, LiveShutdown the post-roll.
    Property<HYLiveState> showState{this, "showState", HYLiveState::Off};
    // When the show went live, or will; seconds since 2001.
    Property<double> showStartTime{this, "showStartTime", 0.0};
    // Seconds, as the operator sees them: down to 1 before the start, then up from 0 or down to 1 again. Its observers
    // are told every second unless the show is off.
    Computed<double> showTimer{this, "showTimer", {}, [this] { return clock(); }};

    // Runs `startBlock` after the countdown, or at once during it; `scheduledStopBlock` when a fixed duration has only
    // its post-roll left.
    void start(Block startBlock, Block scheduledStopBlock);
    // Runs `willStopBlock` now and `stopBlock` after the post-roll, or at once during it. Ends a countdown without
    // either.
    void stopWithWillStopBlock(const Block& willStopBlock, Block stopBlock);
    void notifyShowTimerChanged();

    QVariantMap dictionaryRepresentation() const;
    void restoreFromDictionaryRepresentation(const QVariantMap& dictionary);
    // Ends all timers.
    void cleanup();

protected:
    void setup() override;

private:
    double clock() const;
    void startClockIn(double seconds);
    void goLive(const Block& startBlock, Block scheduledStopBlock);
    void stateDidChange();
    Timer after(double seconds, std::function<void(HYShowController&)> block);
    void post(const QString& name);

    std::atomic<double> hostStartTime_ = 0; // the clock goes on evenly when somebody sets the time of day
    Timer showStartTimer_, showDurationTimer_, showEndTimer_, tick_;
    Token stateToken_;
};

// Posted with the controller as sender. Those about outputs stand in protocols/HYShowStateProvider.h.
inline const QString HYShowControllerDidStartShowPreviewNotification =
    QStringLiteral("HYShowControllerDidStartShowPreviewNotification");
inline const QString HYShowControllerWillStartShowNotification =
    QStringLiteral("HYShowControllerWillStartShowNotification");
inline const QString HYShowControllerDidStartShowNotification =
    QStringLiteral("HYShowControllerDidStartShowNotification");
inline const QString HYShowControllerWillEndShowNotification =
    QStringLiteral("HYShowControllerWillEndShowNotification");
inline const QString HYShowControllerDidEndShowNotification = QStringLiteral("HYShowControllerDidEndShowNotification");
inline const QString HYShowControllerShowStateDidChangeNotification =
    QStringLiteral("HYShowControllerShowStateDidChangeNotification");

} // namespace vela
