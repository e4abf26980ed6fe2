#pragma once

#include <QByteArray>
#include <deque>
#include <map>
#include <optional>

namespace vela {

struct RtmpMessage {
    enum Type : uint8_t {
        SetChunkSize = 1,
        Abort = 2,
        Acknowledgement = 3,
        UserControl = 4,
        WindowSize = 5,
        PeerBandwidth = 6,
        Audio = 8,
        Video = 9,
        Data = 18,
        Command = 20,
    };
    uint8_t type = 0;
    uint32_t stream = 0;
    uint32_t time = 0; // ms; goes round after 49 days
    QByteArray payload;
};

// The message as it travels: in chunks of at most that many bytes. Behind another one of its type, with the time of
// that, it tells how much later it is: after 4 h 39 min a whole time has another form, which not every server knows.
QByteArray rtmpChunks(const RtmpMessage& message, int chunkSize, std::optional<uint32_t> timeBefore = std::nullopt);

// Puts the messages of a peer together again. Times are only right where they are given in full.
class RtmpMessageReader {
public:
    // False when the bytes are no such stream, or a message is longer than anybody needs.
    bool feed(QByteArrayView bytes);
    std::optional<RtmpMessage> next();

private:
    struct Channel {
        RtmpMessage message; // with what has come of it
        uint32_t length = 0;
        bool hasExtendedTime = false;
    };
    enum class Step { Done, NeedsMore, Wrong };
    Step readChunk();
    bool complete(Channel& channel);

    QByteArray input_;
    qsizetype at_ = 0;
    uint32_t chunkSize_ = 128;
    std::map<uint32_t, Channel> channels_;
    std::deque<RtmpMessage> messages_;
};

} // namespace vela
