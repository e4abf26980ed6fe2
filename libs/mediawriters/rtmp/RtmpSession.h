#pragma once

#include "libs/mediawriters/rtmp/RtmpMessage.h"
#include "libs/mediawriters/rtmp/RtmpSocket.h"

namespace vela {

// The talk with the server about one stream. Belongs to one thread.
class RtmpSession {
public:
    static constexpr int chunkSize = 4096;

    RtmpSession(const RtmpAddress& address, RtmpSocket& socket) : address_(address), socket_(socket) {}

    // From the first connection until the server has confirmed that it takes the stream.
    Result<void> publish(Clock::time_point deadline);
    // The number by which media messages name the stream.
    uint32_t streamId() const { return streamId_; }

    // While publishing: works off what the server says. Answers what is to be sent in return, or why it is over.
    Result<QByteArray> handleInput();
    // What ends the stream in good order.
    QByteArray goodbye() const;

private:
    Result<void> shakeHands(Clock::time_point deadline);
    Result<void> logIn(Clock::time_point deadline);
    // The answer to the command: its name and values.
    Result<QVariantList> connectApplication(const QString& login, Clock::time_point deadline);
    // What to add to the application's name, by what the server asks for.
    Result<QString> answerToChallenge(const QString& challenge) const;

    Result<void> send(const QByteArray& bytes, Clock::time_point deadline);
    Result<QByteArray> readSome(Clock::time_point deadline); // waits for at least a byte
    Result<RtmpMessage> receive(Clock::time_point deadline);
    // Waits for "_result" or "_error" with that number.
    Result<QVariantList> answerTo(int number, Clock::time_point deadline);
    // For messages that belong to the connection; what is to be sent in return.
    QByteArray serve(const RtmpMessage& message);
    // With the server's place for "%1".
    Error failure(RtmpFailure kind, const QString& text) const;
    Error loginRefused() const;
    Error applicationRefused() const;
    Error speaksNoRtmp() const;
    Error hungUpAtOnce() const;
    Result<void> checkPatience(Clock::time_point deadline) const;

    const RtmpAddress address_;
    RtmpSocket& socket_;
    RtmpMessageReader reader_;
    uint32_t streamId_ = 0;
    uint32_t window_ = 0, received_ = 0, acknowledged_ = 0; // bytes
};

} // namespace vela
