#pragma once

#include "app/core/show/Reach.h"
#include "app/core/sources/AudibleSource.h"
#include "app/core/sources/SourceControls.h"
#include "platform/threads/Queue.h"

namespace vela {

struct LiveStream;

// Posted on the main thread, with the source as sender.
inline const QString HYSourceLogDidChangeNotification = QStringLiteral("HYSourceLogDidChangeNotification");

// The base of sources that receive a stream. While it is shown or kept active it connects, and does so again two
// seconds after each loss. Nobody ever waits for the connection, which lives on a queue of its own.
class NetworkSource : public AudibleSource, public HYSourceLogging {
public:
    using AudibleSource::AudibleSource;
    void cleanup() override;
    void setupAsNewSource() override;
    Result<void> setupWithProperties(const QVariantMap& properties) override;
    QVariantMap dictionaryRepresentation() const override;

    // Whether it may not connect until the user agrees. Only read.
    Property<bool> needsAgreement{this, "needsAgreement"};
    // For the user alone.
    void agree() { Reach::allow({reach()}); }

    // Why passwords of the connection are missing. While they are locked, nothing is tried until the user changes it.
    Property<Error> missingSecrets{this, "missingSecrets"};

    // How the connection is; empty while it is in trouble. Changed on the main thread.
    Property<QString> status{this, "status", QStringLiteral("Not connected.")};

    HYSourceCategory category() const override { return HYSourceCategory::StreamingMedia; }
    HYVideoSourceType type() const override { return HYVideoSourceType::Live; }
    bool hasVideo() const override { return hasVideo_; } // until it turns out to send sound alone
    QString sortKeyLevel1() const override { return QStringLiteral("K"); }
    MediaTime expectedFrameRate() const override;
    AudioInputKind audioInputKind() const override { return AudioInputKind::Own; }
    Ref<HYAudioSubgraph> makeAudioSubgraph(const Ref<HYAudioGraph>& engine) override;
    VideoFrameRef getVideoFrameForTime(double time) override;

    QStringList logMessages() const override { return log_(); }
    void clearLog() override;
    void saveLog() override;

    // All the attempts from one start to the next stop.
    class Run;

protected:
    virtual Reach reach() const = 0;
    // One connection from beginning to end, on the source's queue. It has its own copy of the settings.
    using Attempt = std::function<Result<void>(Run&)>;
    // An error: the settings are of no use, or what they lead to is held back, and nothing is tried.
    virtual Result<Attempt> attempt() const = 0;
    // What the attempt reaches out for, as the settings are now.
    template <typename Thing> Result<Granted<Thing>> granted(Thing thing) const {
        auto given = Reach::grant(show(), {reach()}, std::move(thing));
        return given ? Result<Granted<Thing>>(*std::move(given)) : notAllowed();
    }
    // The keys that an attempt depends on.
    virtual QStringList connectionKeys() const = 0;

    void didActivate() override;
    void didDeactivate() override;
    // For the user: connects anew, also while nobody shows it; ends it until then.
    void connect();
    void disconnect();
    // Starts anew, if it should be running.
    void restart();
    // After sealed texts were opened, with what stood in the way. `openAgain` runs on the main thread when those can be
    // opened that are locked, and restarts what connects with others now.
    void setMissingSecrets(const Error& obstacle, Block openAgain);

private:
    static Error notAllowed();
    enum class Wish { None, Connected, Disconnected };
    void begin();
    void update(bool isAnew);
    void addToLog(const QString& line);
    void noteVideo(bool hasVideo);

    Property<bool> hasVideo_{this, "hasVideo", true};
    ListProperty<QString> log_{this, "logMessages"};
    const Queue queue_{QStringLiteral("NetworkSource"), Queue::Serial, Queue::Quality::UserInteractive};
    std::atomic<double> programBegan_ = INFINITY; // by the host's clock
    std::atomic<bool> triesWithoutSecrets_ = false;
    std::vector<Token> observations_;
    Token secretsToken_;
    std::mutex mutex_; // for the rest
    bool hasBegun_ = false, isShown_ = false;
    Wish wish_ = Wish::None;
    std::shared_ptr<Run> run_;
};

class NetworkSource::Run : public std::enable_shared_from_this<Run> {
public:
    explicit Run(Weak<NetworkSource> source) : source_(std::move(source)) {}
    bool isStopped() const { return isStopped_; }
    // A line for the source's log, in which passwords are masked. From any thread.
    void log(const QString& line) const;
    // Logs the line and shows it as the status. What was told since the stream last played is not logged again.
    void tell(const QString& status, bool isTrouble = false);
    // Adds the handlers, and plays it.
    Result<void> play(LiveStream stream);

private:
    friend class NetworkSource;
    void repeat(const Result<Attempt>& attempt);

    const Weak<NetworkSource> source_;
    std::atomic<bool> isStopped_ = false;
    QStringList told_;
};

} // namespace vela
