#pragma once

#include "app/core/outputs/HYWriterOutputDestination.h"
#include "app/kinds/streaming/HYStreamWriterOutputDestinationSettings.h"

namespace vela {

class NMMORTMPWriter;

// Publishes pictures and a mix to an RTMP or RTMPS server. A stream that has been live and loses its connection tries
// again every second until it is stopped, and so does one that finds no way to its server or platform at its start.
// One whose key is still in use at its start tries for some minutes. From its start to its end it stays with the
// service that it began with.
class HYStreamWriterOutputDestination : public HYWriterOutputDestination {
public:
    using HYWriterOutputDestination::HYWriterOutputDestination;

    Ref<HYStreamWriterOutputDestinationSettings> streamSettings() const;
    // Of the connection that stands; null without one.
    Ref<NMMORTMPWriter> streamWriter() const;
    // From the loss of a connection until there is another, or a stop.
    Property<bool> isReconnecting{this, "isReconnecting"};

    QList<Ref<Object>> settingsInUse() const override;
    bool canBegin() const override;
    void outputDispatcherDidFinishWithError(HYOutputDispatcher& dispatcher, const Error& error) override;

protected:
    void beginRun(bool goesOn, const Done& begun) override;
    void endRun(const Error& reason, bool goesOn, const Done& ended) override;
    std::optional<GoingOn> goesOnAfter(const Error& reason) override;
    void tellFailure(const Error& reason, const std::optional<GoingOn>& goingOn) override;
    void runDidBegin() override;
    Result<Ref<HYOutputDispatcher>> dispatcherForRun() override;
    QVariantMap usageAtStart() const override;
    bool showsItsSteps() const override { return true; }
    void setup() override;
    Ref<HYOutputDestinationSettings> makeSettings() override;
    void didJoinShow() override;
    void willLeaveShow() override;
    void willCleanUp() override;
    void lookAfterRun() override;
    Trouble troubleWithSpeed() const override;

private:
    using Answer = std::function<void(bool succeeded)>;
    // Waits for the function that is returned: it may be called on any thread. `next` runs once on the main thread,
    // with false when the time is over first; not at all once the run has taken another step.
    Answer expect(Seconds patience, Answer next);

    void tellOpenBroadcast();
    void followPublicURL();
    QUrl chosenUrl() const;
    QString adviceOnLoss() const;
    QVariantMap usageWith(const QString& encoderType) const;
    Trouble troubleWithNetwork() const;

    Ref<HYStreamingService> service_;  // from the start to the end
    bool isPrepared_ = false;          // which the service was since the start
    std::optional<Granted<QUrl>> url_; // of this stream: a script may have changed the settings since
    Timer stepTimer_;
    Error lastFailure_;   // of this series of reconnects
    int triesForKey_ = 0; // since it was started
    Token debugToken_, broadcastURLToken_, accountsToken_;
    std::vector<Token> runTokens_; // of what others tell or ask
};

} // namespace vela
