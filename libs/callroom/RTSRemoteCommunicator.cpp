#include "libs/callroom/RTSRemoteCommunicator.h"

#include "libs/callroom/PeerConnection.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"
#include "platform/threads/ThreadChecks.h"

#include <QUuid>
#include <openssl/ssl.h>
#include <thread>

namespace vela {

namespace {

using Protocol = CallProtocol;

constexpr Seconds heartbeatInterval(30), socketPatience(10);
const QString joinRef = QStringLiteral("join");

std::atomic<int> peersAlive = 0;

} // namespace

RTSRemoteCommunicator::RTSRemoteCommunicator(Handlers handlers)
    : handlers_(std::move(handlers)), client_(QUuid::createUuid().toString(QUuid::Id128)) {}

RTSRemoteCommunicator::~RTSRemoteCommunicator() = default;

void RTSRemoteCommunicator::initializeSSL() {
    OPENSSL_init_ssl(0, nullptr);
}

void RTSRemoteCommunicator::cleanupSSL() {
    for (const double end = hostSeconds() + 2; peersAlive > 0 && hostSeconds() < end;)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
}

void RTSRemoteCommunicator::post(std::function<void(Self&)> work) {
    queue_.async([self = shared_from_this(), work = std::move(work)] { work(*self); });
}

void RTSRemoteCommunicator::join(const QString& service, const Granted<QString>& callID, const QString& password) {
    post([=](Self& self) {
        self.closeSocket();
        self.service_ = service;
        self.callID_ = *callID;
        self.password_ = password;
        self.failures_ = 0;
        self.takesOver_ = false;
        self.report(CallState::Joining);
        if (const auto started = startGStreamer(); !started) return self.fail(started.error().localizedDescription());
        self.openSocket();
    });
}

void RTSRemoteCommunicator::leave() {
    post([](Self& self) {
        self.closeSocket();
        self.callID_.clear();
        self.report(CallState::Idle);
    });
}

void RTSRemoteCommunicator::reconnect(bool takesOver) {
    post([takesOver](Self& self) {
        if (self.callID_.isEmpty()) return;
        self.closeSocket();
        self.failures_ = 0;
        self.takesOver_ = takesOver;
        self.report(CallState::Reconnecting);
        self.openSocket();
    });
}

void RTSRemoteCommunicator::setSkin(const QVariantMap& skin) {
    post([skin](Self& self) {
        self.skin_ = skin;
        self.send(Protocol::skin, skin);
    });
}

void RTSRemoteCommunicator::pushVideoFrame(const PixelBufferRef& picture, uint64_t hostTime) {
    if (!isConnected_ || waitingPictures_ >= 2) return;
    ++waitingPictures_;
    post([=](Self& self) {
        --self.waitingPictures_;
        if (self.isConnected_) self.peer_->pushPicture(picture, hostTime);
    });
}

void RTSRemoteCommunicator::pushAudio(const SampleBufferRef& sound, uint64_t hostTime) {
    if (!isConnected_) return;
    post([=](Self& self) {
        if (self.isConnected_) self.peer_->pushSound(*sound, hostTime);
    });
}

// ---- The seat

void RTSRemoteCommunicator::openSocket() {
    requireCurrent(queue_);
    const auto current = [weak = weak_from_this(), number = ++socketNumber_] {
        const auto self = weak.lock();
        return self && self->socketNumber_ == number ? self : nullptr;
    };
    const auto heard = [current](const QByteArray& bytes, bool) {
        const auto self = current();
        if (const auto message = self ? CallMessage::fromJson(bytes) : std::nullopt) self->hear(*message);
    };
    const auto closed = [current](const Error&) {
        const auto self = current();
        if (!self) return;
        self->isSeated_ = false;
        self->retry(&Self::openSocket, "The call service can't be reached.");
    };
    socket_ = connectWebSocket({.url = Protocol::socketURL(service_),
                                .limits = {.messageSize = 2 * Protocol::largestMessage, .timeout = socketPatience}},
                               queue_, {.message = heard, .closed = closed});
    const QVariantMap who{
        {"role", Protocol::host}, {"client", client_}, {"password", password_}, {"takesOver", takesOver_}};
    socket_.sendText(CallMessage{Protocol::roomPrefix + callID_, Protocol::join, who, joinRef}.json());
    heartbeat_ = Timer(queue_, heartbeatInterval, [socket = socket_] {
        socket.sendText(CallMessage{Protocol::heartbeatTopic, Protocol::heartbeat}.json());
    });
}

void RTSRemoteCommunicator::closeSocket() {
    requireCurrent(queue_);
    send(Protocol::hangup);
    socket_.close();
    ++socketNumber_;
    isSeated_ = false;
    heartbeat_.cancel();
    retry_.cancel();
    endCall();
}

void RTSRemoteCommunicator::send(const QString& event, QVariantMap payload) {
    if (isSeated_) socket_.sendText(CallMessage{Protocol::roomPrefix + callID_, event, std::move(payload)}.json());
}

void RTSRemoteCommunicator::hear(const CallMessage& message) {
    requireCurrent(queue_);
    const QVariantMap& payload = message.payload;
    if (message.event == Protocol::reply && message.ref == joinRef) return hearReply(payload);
    if (message.event == Protocol::arrived) return partnerDidArrive(payload);
    if (message.event == Protocol::hangup || message.event == Protocol::departed) {
        isPartnerSeated_ = false;
        if (message.event == Protocol::hangup || !isConnected_) waitForPartner();
        return;
    }
    if (!peer_ || payload["attempt"].toInt() != attempt_) return;
    if (message.event == Protocol::answer) peer_->setAnswer(payload["sdp"].toString());
    if (message.event == Protocol::candidate)
        peer_->addCandidate(payload["sdpMLineIndex"].toInt(), payload["candidate"].toString());
}

void RTSRemoteCommunicator::hearReply(const QVariantMap& payload) {
    const QVariantMap response = payload["response"].toMap();
    takesOver_ = false;
    if (payload["status"] != "ok") {
        if (response["reason"] == Protocol::refused)
            return fail("The call service wants another password. It is set in Show > velaDial Settings.");
        if (response["reason"] != Protocol::taken) return fail("The call service does not know this call.");
        closeSocket();
        return retry(&Self::openSocket, "This call is in use elsewhere.", CallState::Elsewhere);
    }
    isSeated_ = true;
    isPartnerSeated_ = false;
    failures_ = 0;
    send(Protocol::skin, skin_);
    if (!isConnected_) report(CallState::WaitingForPartner);
}

// The partner or we may only have been away from the service. If it is another guest, the running call falls silent.
void RTSRemoteCommunicator::partnerDidArrive(const QVariantMap& payload) {
    isPartnerSeated_ = true;
    iceServers_ = payload["iceServers"].toStringList();
    if (!isConnected_) call();
}

void RTSRemoteCommunicator::waitForPartner() {
    retry_.cancel();
    endCall();
    report(CallState::WaitingForPartner);
}

// ---- The connection

void RTSRemoteCommunicator::call() {
    requireCurrent(queue_);
    retry_.cancel();
    endCall();
    const int attempt = ++attempt_;
    // The connection is ours, and calls nobody once it is freed.
    PeerConnection::Handlers handlers{
        .offer =
            [=, this](const QString& sdp) {
                send(Protocol::offer, {{"attempt", attempt}, {"sdp", sdp}});
            },
        .candidate =
            [=, this](int line, const QString& text) {
                send(Protocol::candidate, {{"attempt", attempt}, {"sdpMLineIndex", line}, {"candidate", text}});
            },
        .connected =
            [this] {
                isConnected_ = true;
                failures_ = 0;
                report(CallState::Connected);
            },
        .lost = [this](const QString& why) { callWasLost(why); },
        .statistics = [tell = handlers_.statistics](const auto& now) { Queue::main().async([=] { tell(now); }); },
        .picture = handlers_.picture,
        .sound = handlers_.sound};
    ++peersAlive;
    peer_.reset(new PeerConnection(queue_, std::move(handlers)), [told = handlers_.picture](PeerConnection* peer) {
        delete peer;
        told(nullptr);
        --peersAlive;
    });
    if (const auto started = peer_->start(iceServers_); !started) fail(started.error().localizedDescription());
}

void RTSRemoteCommunicator::callWasLost(const QString& why) {
    velaLog(LogSources, 1, "A call was lost. " + why);
    endCall();
    if (!isSeated_) return report(CallState::Reconnecting, why);
    isPartnerSeated_ ? retry(&Self::call, why) : waitForPartner();
}

void RTSRemoteCommunicator::endCall() {
    requireCurrent(queue_);
    isConnected_ = false;
    peer_.reset();
}

// A call that runs needs no service, and goes on while that is away.
void RTSRemoteCommunicator::retry(void (Self::*again)(), const QString& problem, CallState state) {
    if (!isConnected_) report(state, problem);
    retry_ = Timer::once(queue_, Seconds(1 << std::min(failures_++, 3)), [weak = weak_from_this(), again] {
        if (const auto self = weak.lock()) (*self.*again)();
    });
}

void RTSRemoteCommunicator::fail(const QString& problem) {
    closeSocket();
    report(CallState::Failed, problem);
}

void RTSRemoteCommunicator::report(CallState state, const QString& problem) {
    requireCurrent(queue_);
    Queue::main().async([tell = handlers_.state, state, problem] { tell(state, problem); });
}

} // namespace vela
