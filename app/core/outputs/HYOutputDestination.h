#pragma once

#include "app/base/shell/events/HYLogEvent.h"
#include "app/base/shell/events/Troubles.h"
#include "app/base/uikit/values/HYLiveState.h"
#include "app/core/outputs/HYOutputDestinationSettings.h"
#include "app/core/outputs/HYOutputDestinationTemplate.h"
#include "app/core/sources/repository/HYHasSourceUses.h"

#include <QUuid>

namespace vela {

// The base of everything that carries the program, or one source, out of a show. Made and restored by the thread that
// reads the show; from then on changed on the main thread and read on any.
//
// A kind makes its settings, does `begin` and `stopWithError`, tells how they went with `didStart` and `didStop`, and
// adds itself with `addOutputKind`. One that is fed with frames and a mix derives from HYWriterOutputDestination.
// Overrides of what is not pure call the base.
class HYOutputDestination : public Object, public HYLogEventEmitter, public HYHasSourceUses {
    Property<QString> uuid_{this, "uuid"};

public:
    explicit HYOutputDestination(const Ref<HYOutputDestinationContext>& context);
    // Ends it for good; it has left its show before. A second call does nothing.
    void cleanup();
    bool isCleanedUp() const { return isCleanedUp_; }
    const Ref<HYOutputDestinationContext>& context() const { return context_; }
    Ref<HYAudioGraph> audioEngine() const { return context_->audioEngine(); }

    // ---- Who it is

    const HYOutputDestinationTemplate& kind() const;
    QString typeIdentifier() const { return kind().typeIdentifier; }
    QString typeDescription() const override { return kind().typeDescription; }
    std::optional<HYShowStateProvider::OutputType> outputType() const { return kind().outputType; }
    QString uuid() const { return uuid_; } // in capitals, without braces
    // What the user typed; with undo.
    Property<QString> title_backingStore{this, "title_backingStore"};
    Computed<QString> title{this, "title", {"title_backingStore"}, [this] { return name(); }};
    virtual QString defaultTitle() const { return typeDescription(); }
    QString name() const override;
    virtual QIcon listIcon() const;
    QImage icon() const override;
    virtual bool isVideoContentProducer() const { return true; }
    virtual bool isAPIStartStoppable() const { return true; }
    QString description() const override;

    // ---- Settings

    Property<Ref<HYOutputDestinationSettings>> settings{this, "settings"};
    Computed<bool> isReadyToGoLive{this, "isReadyToGoLive", {"settings.ready"}, [this] { return isReady(); }};
    Computed<QString> summaryText{this, "summaryText", {"settings.summary"}, [this] { return summary(); }};
    bool shouldStartOnBatchStart() const;
    bool shouldStopOnBatchEnd() const;
    Property<bool> debugMode{this, "debugMode"};

    // What the details area of its row shows.
    enum class Details { Settings = 0, Status = 1 };
    Property<Details> presentedDetails{this, "presentedDetails", Details::Settings};
    void presentDetails(Details details) { presentedDetails = details; }
    Property<bool> detailsViewIsCollapsed{this, "detailsViewIsCollapsed"};

    // What it reaches beyond its show.
    virtual QList<Reach> reaches() const;
    // The first of these that a show has brought along and the user has not allowed yet.
    std::optional<Reach> heldBack() const;
    // With what it would reach after another choice in its settings.
    QList<Reach> storedReaches() const;
    // To be called before it joins a show that has brought it along, in that record.
    void cameWithShow(const QVariantMap& record = {}) const;

    virtual QVariantMap dictionaryRepresentation() const;
    // Before it joins a show. What is missing or of a wrong type stays as it is.
    virtual void restoreFromDictionaryRepresentation(const QVariantMap& dictionary);
    // For the copy of an output: leaves out what only one of the two may have.
    virtual QVariantMap dictionaryForDuplicate() const;
    QVariantMap pasteboardPropertyList() const;
    QList<HYSourceUse> uses(const Ref<HYSource>&) const override { return {}; }

    // ---- Running

    // Off is "not ready", Preview "ready". Observers hear of each recomputation, also when nothing changed.
    Property<HYLiveState> liveState{this, "liveState", HYLiveState::Off};
    bool isLive() const { return isOnAir(liveState); }
    // The operator is told when it is held back from where it would go.
    bool verifyStartConditions();
    bool verifyStopConditions() const { return true; }
    // The outcomes are told by the notifications below.
    void start();
    virtual void stopWithError(const Error& reason) = 0;
    void stop() { stopWithError({}); }
    // Live, or on its way there.
    virtual bool isActive() const { return isLive(); }
    // Once the show is open: starts what was live when the show was saved, if the kind `resumes`. What is held back
    // starts once the user allows it.
    virtual void restoreActivity();

    // For the list of outputs. One that is removed waits in the undo and may come back; it is stopped when it leaves.
    void joinShow();
    void leaveShow();
    bool isInShow() const { return isInShow_; }

    // ---- Telling the operator. From any thread.

    Property<Ref<Troubles>> troubles{this, "troubles", make<Troubles>()};
    // What happened. A warning is shown until the run ends, an error until the next start or a change of settings. One
    // with a recovery message calls for the user.
    void logEvent(const QString& message) { log(HYLogEventLevel::event, message); }
    void logWarning(const QString& message) { log(HYLogEventLevel::warning, message); }
    void logError(const QString& message, const QString& recoveryMessage) {
        log(HYLogEventLevel::error, message, recoveryMessage);
    }
    // With what lies behind it, and its own recovery suggestion or else the kind's.
    void logError(const Error& error);
    // What it needs has gone, and may come back. That is told whether it runs or not, until the subject is withdrawn.
    void logLoss(const QString& subject, const QString& message, const QString& recoveryMessage) {
        log(HYLogEventLevel::error, message, recoveryMessage, subject);
    }
    virtual QString errorRecoveryMessage() const { return {}; }
    void clearNeedsUserIntervention() { troubles->withdraw(failure); }

protected:
    void setup() override;
    // Once, while it is set up. The context may have no show.
    virtual Ref<HYOutputDestinationSettings> makeSettings() = 0;
    // What it needs of the show beyond its settings (mixes, devices, tally) it holds only between these two.
    virtual void didJoinShow() {}
    virtual void willLeaveShow() {}
    // Shows other programs what it has for them, such as a camera, until it leaves the show. Comes as soon as it is in
    // a show that runs: one that is being read may be about to take the place of another that has the same.
    virtual void appear() {}
    virtual void willCleanUp() {}

    // Starts it, if nothing is missing.
    virtual void begin() = 0;
    // The base calls `updateLiveState` when the readiness changes, a kind when it starts or stops.
    void updateLiveState();
    // LiveStartup, Live or LiveShutdown; none while it does not run.
    virtual std::optional<HYLiveState> runningState() const = 0;
    // An empty error is success. Errors go to the log file; the operator is told by `logError`.
    void didStart(const Error& error);
    void didStop(const Error& error);

private:
    static inline const QString failure = QStringLiteral("failure"), notice = QStringLiteral("notice"); // subjects
    void log(HYLogEventLevel level, const QString& message, const QString& recoveryMessage = {},
             const QString& subject = {});
    bool isReady() const;
    QString summary() const;
    void tellWhatIsMissing();
    void report(const QString& notification, const Error& error);

    const Ref<HYOutputDestinationContext> context_;
    std::atomic<bool> isInShow_ = false, isCleanedUp_ = false;
    bool wasLiveWhenSaved_ = false;
    Token opening_;
    std::vector<Token> tokens_;
};

inline const QString HYOutputDestinationPasteboardType = QStringLiteral("com.nemba.velacast.outputdestination");

// Posted on the main thread with the output as sender, and an Error under "error" when there is one.
inline const QString HYOutputDestinationDidStartNotification =
    QStringLiteral("HYOutputDestinationDidStartNotification");
inline const QString HYOutputDestinationDidStopNotification = QStringLiteral("HYOutputDestinationDidStopNotification");

} // namespace vela
