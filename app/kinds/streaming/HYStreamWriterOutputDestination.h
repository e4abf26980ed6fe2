#pragma once

#include "app/core/outputs/HYWriterOutputDestination.h"
#include "app/kinds/streaming/HYStreamWriterOutputDestinationSettings.h"

namespace vela {

class NMMORTMPWriter;

// Publishes pictures and a mix to an RTMP or RTMPS server. A stream that has been live and loses its connection tries
// again every second until it is stopped. From its start to its end it stays with the service that it began with.
class HYStreamWriterOutputDestination : public HYWriterOutputDestination {
public:
    using HYWriterOutputDestination::HYWriterOutputDestination;

    Ref<HYStreamWriterOutputDestinationSettings> streamSettings() const;
    // Of the connection that stands; null without one.
    Ref<NMMORTMPWriter> streamWriter() const;
    // From the loss of a connection until there is another, or a stop.
    Property<bool> isReconnecting{this, "isReconnecting"};

    void stopWithError(const Error& reason) override;
    void outputDispatcherDidFinishWithError(HYOutputDispatcher& dispatcher, const Error& error) override;

protected:
    void begin() override;
    void setup() override;
    Ref<HYOutputDestinationSettings> makeSettings() override;
    void didJoinShow() override;
    void willLeaveShow() override;
    void willCleanUp() override;
    std::optional<HYLiveState> runningState() const override;
    void lookAfterRun() override;
    Trouble troubleWithSpeed() const override;

private:
    using Answer = std::function<void(bool succeeded)>;
    // Gives up what was waited for, and waits for the function that is returned: it may be called on any thread.
    // `next` runs once on the main thread, with false when the time is over first.
    Answer expect(Seconds patience, Answer next);
    void stopExpecting();

    void tellOpenBroadcast();
    void startFromReconnect(bool isReconnect);
    void followPublicURL();
    QUrl chosenUrl() const;
    void connect();
    Result<Ref<HYOutputDispatcher>> makeDispatcher() const;
    void didConnect();
    void didFailToConnect(const Error& error);
    void scheduleReconnect();
    void stopWithError(const Error& reason, bool pendingReconnect);
    void endStream(bool pendingReconnect, Block ended);
    void reportStart(const QString& encoderType) const;
    Trouble troubleWithNetwork() const;

    Ref<HYStreamingService> service_; // from the start to the end
    QUrl url_;                        // of this stream: an undo may have changed the settings since
    bool isEnding_ = false;           // the service has been told so, and has not answered
    bool streamIsStoppingNormally_ = false;
    uint64_t step_ = 0; // answers to earlier ones are ignored; an observer, too, may have gone on to another
    Timer stepTimer_;
    int closingWriters_ = 0;
    Block whenWritersAreClosed_;
    Error lastFailure_; // of this series of reconnects
    Token debugToken_, broadcastURLToken_, accountsToken_;
    std::vector<Token> runTokens_; // of what others tell or ask
};

} // namespace vela
