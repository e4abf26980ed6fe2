#pragma once

#include "libs/mediawriters/rtmp/RtmpMessage.h"
#include "libs/mediawriters/rtmp/RtmpSocket.h"
#include "platform/threads/OwnedThread.h"
#include "platform/threads/Queue.h"

#include <QList>
#include <deque>
#include <vector>

namespace vela {

class RtmpSession;

// Sends one stream to one server, on a thread of its own, and measures how that goes. Held by `std::shared_ptr`.
class RtmpStream : public std::enable_shared_from_this<RtmpStream> {
public:
    explicit RtmpStream(const RtmpAddress& address);
    ~RtmpStream();

    struct Events {
        std::function<void(const Result<void>&)> opened; // once: the server takes the stream, or why it does not
        std::function<void(const Error&)> lost;          // at most once, after a successful opening
        std::function<void(int64_t sentBytes)> measured; // each second, on the measuring queue
    };
    // How long the server may take to answer, and later to take what it is sent.
    void setPatience(Seconds patience) { patience_ = patience; }
    void open(Events events);
    // Sends media, once the stream is open; times from 0. Any thread. Ignored when the stream is over.
    void send(uint8_t type, uint32_t time, const QByteArray& payload, bool mayBeDropped = false);
    // Takes back what may be dropped and has not begun to leave. Answers how many messages.
    int dropWaiting();
    // Sends what waits, says goodbye, and lets the server take it all, for at most so long. `closed` is called in any
    // case.
    void close(Seconds limit, Block closed);
    // As if the server had gone.
    void disconnect();

    int64_t waitingBytes() const { return generatedBytes_ - sentBytes_; }

    // Bytes per second: the last sample, and the mean of those held.
    double currentStreamRate() const { return currentRate_; }
    double averageStreamRate() const { return averageRate_; }
    int64_t totalDataTransmittedSize() const { return sentBytes_; }
    // How many samples of the rate are held; 60 at first.
    int performanceDataSize() const; // nobody calls it yet
    void setPerformanceDataSize(int size);
    // A sample for each second: bytes sent, and bytes waiting (the last 60).
    QList<double> getPerformanceData() const;
    QList<double> getBufferSizeData() const;

private:
    struct Message {
        RtmpMessage content;
        bool mayBeDropped = false;
        Clock::time_point since = Clock::now();
    };
    void run();
    Result<void> transfer(RtmpSession& session);
    QByteArray takeNext(Clock::time_point& since);
    void waitForServer(RtmpSession& session, Clock::time_point limit);
    void measure();

    const RtmpAddress address_;
    RtmpSocket socket_;
    Events events_;
    std::atomic<Seconds> patience_{Seconds(15)};
    std::atomic<int64_t> generatedBytes_{0}, sentBytes_{0};
    std::atomic<uint32_t> streamId_{0};
    std::atomic<bool> isDisconnected_{false};

    std::map<uint8_t, uint32_t> sentTimes_; // of the last message of each type; the thread's

    std::mutex mutex_; // guards the next five
    std::deque<Message> waiting_;
    bool isRunning_ = false, isOpen_ = false; // the latter: the server has taken the stream
    std::optional<Clock::time_point> closeBy_;
    std::vector<Block> closed_;

    mutable std::mutex performanceMutex_; // guards the next three
    QList<double> rates_, backlog_;
    int performanceDataSize_ = 60;
    std::atomic<double> currentRate_{0}, averageRate_{0};
    int64_t measuredBytes_ = 0; // on the measuring queue
    Timer measuring_;
    OwnedThread thread_;
};

} // namespace vela
