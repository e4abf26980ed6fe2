#pragma once

#include "app/core/sources/AudibleSource.h"
#include "platform/capture/CaptureReceiver.h"

namespace vela {

// What the sources of a screen and of a window share: pictures and sound are captured while the source is active and
// at no other time. Nothing here waits for the desktop but `cleanup`: streams start, deliver and stop on a queue.
class DesktopSource : public AudibleSource {
public:
    using AudibleSource::AudibleSource;
    void cleanup() override;

    HYSourceCategory category() const override { return HYSourceCategory::DesktopCapture; }
    HYVideoSourceType type() const override { return HYVideoSourceType::Live; }
    MediaTime expectedFrameRate() const override { return {1, 60}; }
    // Pictures come only when something changes, so they have no pace.
    bool shouldUseFrameScheduler() const override { return false; }
    QString sortKeyLevel1() const override { return QStringLiteral("C"); }
    QString sortKeyLevel2() const override { return QString::number(sourceNumber()); }
    QMap<QString, QString> undoablePropertiesAndActionNames() const override;
    Result<void> setupWithProperties(const QVariantMap& properties) override;
    QVariantMap dictionaryRepresentation() const override;

    // The last picture stays meanwhile. Starting fails when the source is not active or captures already.
    void stopDisplayStream();
    bool startDisplayStream();
    // Starts a moment later, so that changes in a row cost one start. False when nothing was captured.
    bool restartDisplayStream();
    // Where the desktop's dialog picks: forgets the answer, and asks as soon as the source is active.
    void chooseAgain();
    // Whether pictures came since the user was asked last. Who refuses, or ends it, is asked no more until he chooses
    // again. The desktop tells the end of what was shared in the same way.
    Property<bool> isShared{this, "isShared"};

protected:
    QStringList keyPathsAffecting(const QString& key) const override;
    // The name under which the desktop remembers what its dialog picked. A copy of the source, as copies of a show have
    // it, shares the answer until either is given another one.
    QString choice() const;
    // Of what the desktop's dialog picked.
    QString summaryOfShared(const QString& kind) const { return isShared ? kind : QStringLiteral("Not shared"); }
    void setup() override;
    void didActivate() override;
    void didDeactivate() override;
    void restartSound();
    // A line in the log.
    static void report(const QString& message);

    // For whoever wants something else now.
    void checkObstacle();

    // What is missing, for people; empty when all is there. Asked every two seconds, on another queue.
    virtual QString findObstacle() const = 0;
    // The functions that follow run on the queue. The picture is null when there is none any more.
    virtual Token capture(CaptureReceiver receiver) = 0;
    virtual void didCapture(const VideoFrameRef& frame) { setVideoFrameAndApplyFilter(frame); }
    virtual void didFail(const Error& error);
    const Queue displayStreamQueue_{QStringLiteral("ScreenCaptureStreamQueue"), Queue::Serial,
                                    Queue::Quality::UserInteractive};

    // On the main thread: what was missing is there again.
    virtual void obstacleDidGo() {}
    virtual bool capturesSound() const = 0;
    // Whose sound that is; see PlayedSoundRequest.
    virtual std::function<int()> soundProcess() const { return {}; }

private:
    void updateStream(Seconds delay = {});
    void openStream();
    void openSound();
    void receive(const SampleBuffer& sample);
    void noteShared(bool value);
    bool partFromCopies();
    void noteObstacle();
    bool isInUse() const { return active() && !isCleanedUp(); }

    std::atomic<bool> isStarted_ = false;
    Property<QString> ownChoice_{this, "desktopChoice"}; // empty: the source's identifier
    Timer watch_;
    QString knownObstacle_; // its queue's
    // The picture queue's.
    Token stream_;
    bool hasShared_ = false; // what `isShared` is about to be
    bool hasFailed_ = false; // the last try
    Timer delayedStart_;
    MediaTime previousDisplayTime_;

    const Queue audioQueue_{QStringLiteral("Desktop source audio")};
    Token sound_; // that queue's
    std::atomic<bool> isDeaf_ = false;
};

} // namespace vela
