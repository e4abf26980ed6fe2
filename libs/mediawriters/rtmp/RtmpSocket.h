#pragma once

#include "libs/mediawriters/rtmp/RtmpAddress.h"
#include "platform/threads/HostClock.h"

#include <QByteArray>
#include <atomic>

struct ssl_st;
struct ssl_ctx_st;

namespace vela {

// A connection to a server, secured on request: the certificate must then be valid and made out to the host. Belongs to
// one thread, except `wake` and `cancel`.
class RtmpSocket {
public:
    RtmpSocket();
    ~RtmpSocket();
    RtmpSocket(const RtmpSocket&) = delete;

    // Closes an earlier connection first.
    Result<void> connect(const RtmpAddress& address, Clock::time_point deadline);
    void close();

    // What has come; empty when nothing has.
    Result<QByteArray> read();
    // How many bytes were taken; perhaps none.
    Result<qsizetype> write(QByteArrayView bytes);
    // Says that nothing more will come. What the server sends can still be read.
    void finishWriting();
    // Until something can be read or, when asked for, written, somebody wakes it, or the time has come.
    void wait(bool forWriting, Clock::time_point deadline);

    void wake();
    // Ends every operation, for good.
    void cancel();
    bool isCancelled() const { return isCancelled_; }

private:
    Result<void> reach(const RtmpAddress& address, Clock::time_point deadline);
    Result<void> secure(const RtmpAddress& address, Clock::time_point deadline);
    Error lost() const;

    int socket_ = -1, wakeUp_ = -1;
    ssl_ctx_st* context_ = nullptr;
    ssl_st* tls_ = nullptr;
    bool wantsRoom_ = false; // TLS must write before it can go on
    std::atomic<bool> isCancelled_{false};
    QString place_;
};

} // namespace vela
