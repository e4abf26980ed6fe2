#include "libs/mediawriters/rtmp/RtmpMessage.h"

#include <QtEndian>

namespace vela {

namespace {

constexpr uint32_t longTime = 0xffffff; // says that the time follows in four bytes
constexpr uint32_t longestMessage = 1 << 20;

template <typename T> void appendBig(QByteArray& to, T value, int bytes = sizeof(T)) {
    for (int i = bytes - 1; i >= 0; --i) to.append(char(value >> (8 * i)));
}

// Each kind of message has a channel of its own, so that none waits for the end of another.
int channelFor(uint8_t type) {
    switch (type) {
    case RtmpMessage::Audio:
        return 4;
    case RtmpMessage::Video:
        return 6;
    case RtmpMessage::Data:
        return 5;
    case RtmpMessage::Command:
        return 3;
    default:
        return 2;
    }
}

uint32_t bigAt(const QByteArray& bytes, qsizetype at, int count) {
    uint32_t value = 0;
    for (int i = 0; i < count; ++i) value = value << 8 | uint8_t(bytes[at + i]);
    return value;
}

} // namespace

QByteArray rtmpChunks(const RtmpMessage& message, int chunkSize, std::optional<uint32_t> timeBefore) {
    const int channel = channelFor(message.type);
    const bool isStep = timeBefore && message.time >= *timeBefore;
    const uint32_t time = isStep ? message.time - *timeBefore : message.time;
    const bool isLong = time >= longTime;
    QByteArray result;
    result.reserve(message.payload.size() + 16 + message.payload.size() / chunkSize * 5);
    result.append(char(isStep ? 0x40 | channel : channel));
    appendBig(result, isLong ? longTime : time, 3);
    appendBig(result, quint32(message.payload.size()), 3);
    result.append(char(message.type));
    const quint32 stream = qToLittleEndian(message.stream);
    if (!isStep) result.append(reinterpret_cast<const char*>(&stream), 4);
    if (isLong) appendBig(result, time);
    for (qsizetype at = 0; at < message.payload.size(); at += chunkSize) {
        if (at > 0) {
            result.append(char(0xc0 | channel));
            if (isLong) appendBig(result, time);
        }
        result.append(message.payload.constData() + at, std::min<qsizetype>(chunkSize, message.payload.size() - at));
    }
    return result;
}

bool RtmpMessageReader::feed(QByteArrayView bytes) {
    input_.append(bytes);
    Step step;
    while ((step = readChunk()) == Step::Done) {
    }
    input_.remove(0, std::exchange(at_, 0));
    return step == Step::NeedsMore;
}

std::optional<RtmpMessage> RtmpMessageReader::next() {
    if (messages_.empty()) return {};
    RtmpMessage message = std::move(messages_.front());
    messages_.pop_front();
    return message;
}

RtmpMessageReader::Step RtmpMessageReader::readChunk() {
    qsizetype at = at_;
    auto has = [&](qsizetype count) { return input_.size() - at >= count; };
    if (!has(1)) return Step::NeedsMore;
    const uint8_t first = uint8_t(input_[at++]);
    const int form = first >> 6;
    uint32_t number = first & 63;
    if (number < 2) { // follows in one or two bytes
        if (!has(number + 1)) return Step::NeedsMore;
        const uint32_t low = uint8_t(input_[at]), high = number ? uint8_t(input_[at + 1]) : 0;
        at += number + 1;
        number = 64 + low + 256 * high;
    }
    static constexpr int headerSizes[] = {11, 7, 3, 0};
    if (!has(headerSizes[form])) return Step::NeedsMore;
    if (form == 3 && !channels_.contains(number)) return Step::Wrong;
    Channel channel = channels_[number]; // a copy, as the chunk may not be whole yet
    const uint32_t time = form < 3 ? bigAt(input_, at, 3) : 0;
    if (form < 2) {
        channel.length = bigAt(input_, at + 3, 3);
        channel.message.type = uint8_t(input_[at + 6]);
    }
    if (form == 0) channel.message.stream = qFromLittleEndian<quint32>(input_.constData() + at + 7);
    at += headerSizes[form];
    if (form < 3) channel.hasExtendedTime = time == longTime;
    if (form == 0) channel.message.time = time;
    if (channel.hasExtendedTime) {
        if (!has(4)) return Step::NeedsMore;
        if (form == 0) channel.message.time = bigAt(input_, at, 4);
        at += 4;
    }
    if (channel.length > longestMessage) return Step::Wrong;
    const qsizetype size = std::min<qsizetype>(chunkSize_, qsizetype(channel.length) - channel.message.payload.size());
    if (size < 0) return Step::Wrong;
    if (!has(size)) return Step::NeedsMore;
    channels_[number].message.payload.clear(); // or appending would copy all that is there
    channel.message.payload.append(input_.constData() + at, size);
    at_ = at + size;
    const bool isWhole = channel.message.payload.size() == qsizetype(channel.length);
    Channel& kept = channels_[number] = std::move(channel);
    return !isWhole || complete(kept) ? Step::Done : Step::Wrong;
}

bool RtmpMessageReader::complete(Channel& channel) {
    RtmpMessage message = channel.message;
    channel.message.payload.clear();
    if (message.type == RtmpMessage::SetChunkSize) {
        if (message.payload.size() < 4) return false;
        chunkSize_ = bigAt(message.payload, 0, 4);
        return chunkSize_ > 0 && chunkSize_ <= 0x7fffffff;
    }
    messages_.push_back(std::move(message));
    return true;
}

} // namespace vela
