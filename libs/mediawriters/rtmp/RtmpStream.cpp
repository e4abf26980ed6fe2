#include "libs/mediawriters/rtmp/RtmpStream.h"

#include "libs/mediawriters/rtmp/RtmpSession.h"
#include "platform/object/Try.h"

#include <csignal>
#include <numeric>

namespace vela {

RtmpStream::RtmpStream(const RtmpAddress& address) : address_(address) {}
RtmpStream::~RtmpStream() = default;

void RtmpStream::open(Events events) {
    events_ = std::move(events);
    auto setRunning = [this](bool isRunning) {
        std::lock_guard lock(mutex_);
        isRunning_ = isRunning;
    };
    setRunning(true);
    if (thread_.start(QStringLiteral("RTMPWriter.output"), [self = shared_from_this()] { self->run(); })) return;
    setRunning(false);
    std::exchange(events_.opened,
                  {})(rtmpError(RtmpFailure::Unreachable, QStringLiteral("The system has no thread for the stream")));
}

void RtmpStream::run() {
    // The TLS library writes without a way to say that a lost connection is no reason to end the program.
    sigset_t pipe;
    sigemptyset(&pipe);
    sigaddset(&pipe, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &pipe, nullptr);

    RtmpSession session(address_, socket_);
    const auto opened = session.publish(Clock::now() + clockSpan(patience_.load()));
    streamId_ = session.streamId();
    {
        std::lock_guard lock(mutex_);
        isOpen_ = bool(opened);
    }
    std::exchange(events_.opened, {})(opened);
    if (opened) {
        measuring_ =
            Timer(Queue(QStringLiteral("messageHandlerPerformanceDataQueue")), Seconds(1), [weak = weak_from_this()] {
                if (auto self = weak.lock()) self->measure();
            });
        if (auto ended = transfer(session); !ended) events_.lost(ended.error());
        measuring_.cancel();
    }
    socket_.close();

    std::unique_lock lock(mutex_);
    isRunning_ = isOpen_ = false;
    waiting_.clear();
    const auto closed = std::exchange(closed_, {});
    lock.unlock();
    for (const Block& tell : closed) tell();
}

// Until the stream is closed, or lost.
Result<void> RtmpStream::transfer(RtmpSession& session) {
    QByteArray current, replies;
    qsizetype sent = 0;
    Clock::time_point since; // when the current bytes were ready to leave
    auto lost = [&](const QString& text) { return rtmpError(RtmpFailure::ConnectionLost, text.arg(address_.place())); };
    bool hasSaidGoodbye = false;
    for (;;) {
        if (socket_.isCancelled()) return {};
        if (isDisconnected_) return lost(QStringLiteral("The connection to %1 was lost"));
        std::unique_lock lock(mutex_);
        const auto closeBy = closeBy_; // before the next message is taken, or the last ones could come in between
        lock.unlock();
        TRY(const auto reply, session.handleInput());
        generatedBytes_ += reply.size();
        replies += reply;
        if (sent == current.size()) {
            since = Clock::now();
            current = replies.isEmpty() ? takeNext(since) : std::exchange(replies, {});
            sent = 0;
        }
        if (closeBy && (current.isEmpty() || Clock::now() >= *closeBy)) {
            if (hasSaidGoodbye && current.isEmpty()) waitForServer(session, *closeBy);
            if (hasSaidGoodbye || !current.isEmpty()) return {};
            hasSaidGoodbye = true;
            current = session.goodbye();
            generatedBytes_ += current.size();
        }
        TRY(auto count, socket_.write(QByteArrayView(current).sliced(sent)));
        sent += count;
        sentBytes_ += count;
        if (count > 0) continue;
        // Pictures make room for each other, but sound could pile up for ever.
        const auto limit = since + clockSpan(patience_.load());
        if (!current.isEmpty() && Clock::now() >= limit)
            return lost(QStringLiteral("The network does not carry the stream to %1"));
        socket_.wait(!current.isEmpty(), closeBy ? std::min(limit, *closeBy) : limit);
    }
}

// It hangs up when it has read all. Who closes the connection before loses what is still on its way as soon as the
// server says anything, and with it the end of the stream.
void RtmpStream::waitForServer(RtmpSession& session, Clock::time_point limit) {
    socket_.finishWriting();
    while (Clock::now() < limit && session.handleInput()) socket_.wait(false, limit);
}

// The next message to leave, and since when it waits; nothing when none does.
QByteArray RtmpStream::takeNext(Clock::time_point& since) {
    std::unique_lock lock(mutex_);
    if (waiting_.empty()) return {};
    const Message message = std::move(waiting_.front());
    waiting_.pop_front();
    lock.unlock();
    since = message.since;
    const auto& [type, stream, time, payload] = message.content;
    const auto before = sentTimes_.find(type);
    const auto timeBefore = before == sentTimes_.end() ? std::nullopt : std::optional(before->second);
    const QByteArray chunks = rtmpChunks(message.content, RtmpSession::chunkSize, timeBefore);
    sentTimes_[type] = time;
    generatedBytes_ += chunks.size() - payload.size(); // which has been counted
    return chunks;
}

void RtmpStream::send(uint8_t type, uint32_t time, const QByteArray& payload, bool mayBeDropped) {
    {
        std::lock_guard lock(mutex_);
        if (!isOpen_) return;
        waiting_.push_back({{type, streamId_, time, payload}, mayBeDropped});
        generatedBytes_ += payload.size();
    }
    socket_.wake();
}

int RtmpStream::dropWaiting() {
    std::lock_guard lock(mutex_);
    return int(std::erase_if(waiting_, [&](const Message& message) {
        if (message.mayBeDropped) generatedBytes_ -= message.content.payload.size();
        return message.mayBeDropped;
    }));
}

void RtmpStream::close(Seconds limit, Block closed) {
    {
        std::lock_guard lock(mutex_);
        if (isRunning_) {
            closeBy_ = Clock::now() + clockSpan(limit);
            closed_.push_back(std::exchange(closed, {}));
            if (!isOpen_) socket_.cancel();
        }
    }
    if (closed) return closed();
    socket_.wake();
}

void RtmpStream::disconnect() {
    isDisconnected_ = true;
    socket_.wake();
}

void RtmpStream::measure() {
    const int64_t total = sentBytes_;
    const int64_t sent = total - std::exchange(measuredBytes_, total);
    {
        std::lock_guard lock(performanceMutex_);
        rates_.append(double(sent));
        backlog_.append(double(std::max<int64_t>(0, waitingBytes())));
        while (rates_.size() > performanceDataSize_) rates_.removeFirst();
        while (backlog_.size() > 60) backlog_.removeFirst();
        averageRate_ =
            std::accumulate(rates_.begin(), rates_.end(), 0.0) / double(std::max<qsizetype>(1, rates_.size()));
    }
    currentRate_ = double(sent);
    events_.measured(sent);
}

int RtmpStream::performanceDataSize() const {
    std::lock_guard lock(performanceMutex_);
    return performanceDataSize_;
}

void RtmpStream::setPerformanceDataSize(int size) {
    std::lock_guard lock(performanceMutex_);
    performanceDataSize_ = std::max(1, size);
}

QList<double> RtmpStream::getPerformanceData() const {
    std::lock_guard lock(performanceMutex_);
    return rates_;
}

QList<double> RtmpStream::getBufferSizeData() const {
    std::lock_guard lock(performanceMutex_);
    return backlog_;
}

} // namespace vela
