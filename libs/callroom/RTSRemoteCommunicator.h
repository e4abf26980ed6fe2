#pragma once

#include "libs/callroom/CallStatistics.h"
#include "libs/callroom/callprotocol/CallProtocol.h"
#include "platform/frames/SampleBuffer.h"
#include "platform/net/WebSocket.h"
#include "platform/object/Granted.h"

namespace vela {

class PeerConnection;

enum class CallState { Idle, Joining, WaitingForPartner, Connected, Reconnecting, Elsewhere, Failed };

// The host's seat in a room of the call service, and the connection with the guest who comes there. What is lost is
// tried again after 1, 2, 4, then every 8 seconds, until `leave`, and so is a seat that another host has (Elsewhere);
// only an unknown id, a wrong password and a machine that can't make calls are Failed. For any thread; nothing waits.
// Nothing of the id is ever logged.
class RTSRemoteCommunicator : public std::enable_shared_from_this<RTSRemoteCommunicator> {
public:
    struct Handlers {
        // On the main thread. `problem` is for the user, and empty while there is none.
        std::function<void(CallState state, const QString& problem)> state;
        std::function<void(const CallStatistics&)> statistics; // each second while connected
        // On other threads, when they are due. After the last picture of a connection comes null.
        std::function<void(const PixelBufferRef&)> picture;
        std::function<void(const SampleBufferRef&)> sound; // stereo, 48 kHz
    };
    // Whoever makes a communicator calls `leave` in the end.
    explicit RTSRemoteCommunicator(Handlers handlers);
    ~RTSRemoteCommunicator();

    static void initializeSSL();
    // Gives connections that are ending a moment, as they use the TLS library until then.
    static void cleanupSSL();

    // In place of the room in which it was. The password is the service's, if it has one.
    void join(const QString& service, const Granted<QString>& callID, const QString& password = {});
    void leave();
    // Begins anew, unless it has left; if it `takesOver`, also in the place of another host.
    void reconnect(bool takesOver = false);
    // What the guest's page wears, from now on.
    void setSkin(const QVariantMap& skin);

    // For the partner, and dropped without one. The times say when picture and first sample were played here.
    void pushVideoFrame(const PixelBufferRef& bgra, uint64_t hostTime);
    void pushAudio(const SampleBufferRef& interleavedFloats, uint64_t hostTime);

private:
    using Self = RTSRemoteCommunicator;
    void post(std::function<void(Self&)> work);
    // All on the queue.
    void openSocket();
    void closeSocket();
    void hear(const CallMessage& message);
    void hearReply(const QVariantMap& payload);
    void partnerDidArrive(const QVariantMap& payload);
    void waitForPartner();
    void send(const QString& event, QVariantMap payload = {});
    void call();
    void callWasLost(const QString& why);
    void endCall();
    void retry(void (Self::*again)(), const QString& problem, CallState state = CallState::Reconnecting);
    void fail(const QString& problem);
    void report(CallState state, const QString& problem = {});

    const Handlers handlers_;
    const Queue queue_{QStringLiteral("CallRoom"), Queue::Serial, Queue::Quality::UserInteractive};
    const QString client_;
    std::atomic<bool> isConnected_ = false;
    std::atomic<int> waitingPictures_ = 0;

    QString service_, callID_, password_; // the id is empty when it has left
    QVariantMap skin_;
    QStringList iceServers_;
    WebSocket socket_;
    int socketNumber_ = 0, attempt_ = 0, failures_ = 0;
    bool isSeated_ = false, isPartnerSeated_ = false, takesOver_ = false;
    std::shared_ptr<PeerConnection> peer_;
    Timer heartbeat_, retry_;
};

} // namespace vela
