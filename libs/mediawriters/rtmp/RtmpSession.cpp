#include "libs/mediawriters/rtmp/RtmpSession.h"

#include "libs/mediawriters/rtmp/Amf0.h"
#include "platform/object/Try.h"

#include <QCryptographicHash>
#include <QRandomGenerator>
#include <QUrlQuery>
#include <QtEndian>

namespace vela {

namespace {

constexpr int handshakeSize = 1536;

QByteArray bigEndian(quint32 value) {
    value = qToBigEndian(value);
    return QByteArray(reinterpret_cast<const char*>(&value), 4);
}

QByteArray digest(const QByteArray& text) {
    return QCryptographicHash::hash(text, QCryptographicHash::Md5).toBase64();
}

// A command from the server; the newer form has one byte more in front.
QVariantList commandIn(const RtmpMessage& message) {
    constexpr int newerCommand = 17;
    if (message.type == RtmpMessage::Command) return readAmf0(message.payload);
    return message.type == newerCommand ? readAmf0(message.payload.mid(1)) : QVariantList();
}

bool hasHungUp(const Error& error) {
    return error.is(RtmpErrorDomain, int(RtmpFailure::ConnectionLost));
}

QString member(const QVariantList& answer, const char* name) {
    return answer.value(3).toMap().value(QString::fromLatin1(name)).toString();
}

} // namespace

Error RtmpSession::failure(RtmpFailure kind, const QString& text) const {
    return rtmpError(kind, text.arg(address_.place()));
}

Error RtmpSession::loginRefused() const {
    return failure(RtmpFailure::LoginRefused, QStringLiteral("The server %1 refuses the user name or password"));
}

Error RtmpSession::speaksNoRtmp() const {
    return failure(RtmpFailure::Unreachable, QStringLiteral("The server %1 does not speak RTMP"));
}

// Servers do so that are full or restarting, and those that wait for a secure connection.
Error RtmpSession::hungUpAtOnce() const {
    const QString mistake = address_.isSecure ? "" : ", or does its address begin with \"rtmps:\"";
    return failure(RtmpFailure::Unreachable, "The server %1 hangs up at once. Is it busy" + mistake + '?');
}

// The error of someone who has waited in vain; empty while there is time.
Result<void> RtmpSession::checkPatience(Clock::time_point deadline) const {
    if (socket_.isCancelled()) return rtmpError(RtmpFailure::Cancelled, QStringLiteral("The stream was stopped"));
    if (Clock::now() < deadline) return {};
    return failure(RtmpFailure::NoAnswer, QStringLiteral("The server %1 does not answer"));
}

Result<void> RtmpSession::send(const QByteArray& bytes, Clock::time_point deadline) {
    for (qsizetype sent = 0; sent < bytes.size();) {
        TRY(auto count, socket_.write(QByteArrayView(bytes).sliced(sent)));
        sent += count;
        if (count > 0) continue;
        TRY(checkPatience(deadline));
        socket_.wait(true, deadline);
    }
    return {};
}

Result<QByteArray> RtmpSession::readSome(Clock::time_point deadline) {
    for (;;) {
        auto bytes = socket_.read();
        if (!bytes || !bytes->isEmpty()) return bytes;
        TRY(checkPatience(deadline));
        socket_.wait(false, deadline);
    }
}

Result<RtmpMessage> RtmpSession::receive(Clock::time_point deadline) {
    for (;;) {
        if (auto message = reader_.next()) {
            const QByteArray reply = serve(*message);
            TRY(send(reply, deadline));
            return *message;
        }
        TRY(auto bytes, readSome(deadline));
        received_ += uint32_t(bytes.size());
        if (!reader_.feed(bytes)) return speaksNoRtmp();
    }
}

QByteArray RtmpSession::serve(const RtmpMessage& message) {
    QByteArray reply;
    if (message.type == RtmpMessage::WindowSize && message.payload.size() >= 4)
        window_ = qFromBigEndian<quint32>(message.payload.constData());
    if (window_ > 0 && received_ - acknowledged_ >= window_ / 2) {
        acknowledged_ = received_;
        reply += rtmpChunks({RtmpMessage::Acknowledgement, 0, 0, bigEndian(received_)}, chunkSize);
    }
    if (message.type == RtmpMessage::UserControl && message.payload.startsWith(QByteArray("\0\6", 2)))
        reply +=
            rtmpChunks({RtmpMessage::UserControl, 0, 0, QByteArray("\0\7", 2) + message.payload.mid(2)}, chunkSize);
    return reply;
}

Result<QVariantList> RtmpSession::answerTo(int number, Clock::time_point deadline) {
    for (;;) {
        TRY(auto message, receive(deadline));
        const QVariantList answer = commandIn(message);
        const QString name = answer.value(0).toString();
        if ((name == QLatin1String("_result") || name == QLatin1String("_error")) && answer.value(1).toInt() == number)
            return answer;
    }
}

Result<void> RtmpSession::shakeHands(Clock::time_point deadline) {
    reader_ = {};
    window_ = received_ = acknowledged_ = 0;
    QByteArray noise(handshakeSize, Qt::Uninitialized);
    QRandomGenerator::system()->generate(reinterpret_cast<quint32*>(noise.data()),
                                         reinterpret_cast<quint32*>(noise.data()) + handshakeSize / 4);
    std::fill_n(noise.begin(), 8, 0);
    TRY(send('\3' + noise, deadline));
    QByteArray answer;
    while (answer.size() < 1 + 2 * handshakeSize) {
        TRY(const auto bytes, readSome(deadline));
        answer += bytes;
        if (answer[0] != 3) return speaksNoRtmp();
    }
    reader_.feed(QByteArrayView(answer).sliced(1 + 2 * handshakeSize));
    return send(answer.mid(1, handshakeSize), deadline);
}

Result<QVariantList> RtmpSession::connectApplication(const QString& login, Clock::time_point deadline) {
    TRY(socket_.connect(address_, deadline));
    if (const auto greeted = shakeHands(deadline); !greeted)
        return hasHungUp(greeted.error()) ? hungUpAtOnce() : greeted.error();
    const QVariantMap who{{QStringLiteral("app"), address_.application + login},
                          {QStringLiteral("type"), QStringLiteral("nonprivate")},
                          {QStringLiteral("flashVer"), QStringLiteral("FMLE/3.0 (compatible; velaCast)")},
                          {QStringLiteral("tcUrl"), address_.applicationUrl() + login}};
    constexpr int firstChunkSize = 128; // until we name another
    const QByteArray connect = amf0({QStringLiteral("connect"), 1, who});
    TRY(send(rtmpChunks({RtmpMessage::Command, 0, 0, connect}, firstChunkSize), deadline));
    auto answer = answerTo(1, deadline);
    // Some servers just hang up on an application that they do not know.
    if (hasHungUp(answer.error())) return applicationRefused();
    return answer;
}

Error RtmpSession::applicationRefused() const {
    // The application's name isn't told: users paste addresses with the stream key in them.
    return failure(RtmpFailure::PublishRefused,
                   QStringLiteral("The server %1 refuses what follows its name in the address. Is that right?"));
}

// A server that wants a login refuses the first connection and says how, and the second with a challenge.
Result<void> RtmpSession::logIn(Clock::time_point deadline) {
    QString login;
    for (int attempt = 0; attempt < 3; ++attempt) {
        TRY(auto answer, connectApplication(login, deadline));
        if (answer.value(0) == QLatin1String("_result")) return {};
        TRY(login, answerToChallenge(member(answer, "description")));
    }
    return loginRefused();
}

Result<QString> RtmpSession::answerToChallenge(const QString& challenge) const {
    if (!challenge.contains(QLatin1String("authmod=adobe"))) return applicationRefused();
    if (address_.user.isEmpty())
        return failure(RtmpFailure::LoginRefused, QStringLiteral("The server %1 asks for a user name and password"));
    // Nothing in here is escaped: these servers take it as it stands.
    const QString name = QStringLiteral("?authmod=adobe&user=%1").arg(address_.user);
    const qsizetype at = challenge.indexOf(QLatin1Char('?'));
    if (at < 0) return name;
    const QUrlQuery asked(challenge.mid(at + 1).trimmed());
    auto value = [&](const char* key) {
        return asked.queryItemValue(QString::fromLatin1(key), QUrl::FullyDecoded).toUtf8();
    };
    if (value("reason") != "needauth") return loginRefused();
    const QByteArray own = QByteArray::number(QRandomGenerator::system()->generate(), 16);
    const QByteArray opaque = value("opaque");
    const QByteArray secret = digest(address_.user.toUtf8() + value("salt") + address_.password.toUtf8());
    const QByteArray response = digest(secret + (opaque.isEmpty() ? value("challenge") : opaque) + own);
    return name +
           QStringLiteral("&challenge=%1&response=%2").arg(QString::fromLatin1(own), QString::fromLatin1(response)) +
           (opaque.isEmpty() ? QString() : QStringLiteral("&opaque=%1").arg(QString::fromUtf8(opaque)));
}

Result<void> RtmpSession::publish(Clock::time_point deadline) {
    TRY(logIn(deadline));
    const QString& name = address_.streamName;
    QByteArray opening = rtmpChunks({RtmpMessage::SetChunkSize, 0, 0, bigEndian(chunkSize)}, chunkSize);
    for (const QVariantList& values : {QVariantList{QStringLiteral("releaseStream"), 2, QVariant(), name},
                                       {QStringLiteral("FCPublish"), 3, QVariant(), name},
                                       {QStringLiteral("createStream"), 4, QVariant()}})
        opening += rtmpChunks({RtmpMessage::Command, 0, 0, amf0(values)}, chunkSize);
    const QString why = QStringLiteral("The server %1 refuses the stream. Is the stream key right, and not in use?");
    const Error refused = failure(RtmpFailure::PublishRefused, why);
    TRY(send(opening, deadline));
    TRY(auto created, answerTo(4, deadline));
    if (created.value(0) != QLatin1String("_result")) return refused;
    streamId_ = created.value(3).toUInt();
    const QByteArray publish = amf0({QStringLiteral("publish"), 5, QVariant(), name, QStringLiteral("live")});
    TRY(send(rtmpChunks({RtmpMessage::Command, streamId_, 0, publish}, chunkSize), deadline));
    for (;;) {
        auto message = receive(deadline);
        // Some servers just hang up on a key that they do not know.
        if (!message) return hasHungUp(message.error()) ? refused : message.error();
        const QVariantList status = commandIn(*message);
        if (status.value(0) != QLatin1String("onStatus")) continue;
        if (member(status, "code") == QLatin1String("NetStream.Publish.Start")) return {};
        if (member(status, "code") == QLatin1String("NetStream.Publish.BadName"))
            return failure(RtmpFailure::InUse, why);
        if (member(status, "level") == QLatin1String("error")) return refused;
    }
}

Result<QByteArray> RtmpSession::handleInput() {
    QByteArray reply;
    const Error ended = failure(RtmpFailure::ConnectionLost, QStringLiteral("The server %1 has ended the stream"));
    for (;;) {
        TRY(auto bytes, socket_.read());
        if (bytes.isEmpty()) return reply;
        received_ += uint32_t(bytes.size());
        if (!reader_.feed(bytes)) return ended;
        while (auto message = reader_.next()) {
            reply += serve(*message);
            const QVariantList status = commandIn(*message);
            const QString code = member(status, "code");
            if (member(status, "level") == QLatin1String("error") ||
                code.startsWith(QLatin1String("NetStream.Unpublish")) ||
                code == QLatin1String("NetConnection.Connect.Closed"))
                return ended;
        }
    }
}

QByteArray RtmpSession::goodbye() const {
    return rtmpChunks(
               {RtmpMessage::Command, 0, 0, amf0({QStringLiteral("FCUnpublish"), 6, QVariant(), address_.streamName})},
               chunkSize) +
           rtmpChunks({RtmpMessage::Command, 0, 0, amf0({QStringLiteral("deleteStream"), 7, QVariant(), streamId_})},
                      chunkSize);
}

} // namespace vela
