#pragma once

#include "platform/object/Granted.h"
#include "platform/object/Result.h"

#include <span>

namespace vela {

struct SrtSettings {
    bool listens = false;
    QString host;              // whom a caller calls
    int port = 0, latency = 0; // ms
    QString streamID, passphrase;
};

// One connection over which a stream comes by SRT. For one thread. Errors are sentences for the user.
class SrtConnection {
public:
    SrtConnection();
    ~SrtConnection();
    SrtConnection(const SrtConnection&) = delete;

    // Calls, or waits for a caller: one that names another stream than ours is turned away, which `refused` hears on
    // any thread. A cancelled one fails too.
    Result<void> open(const Granted<SrtSettings>& settings, const std::function<bool()>& isCancelled,
                      std::function<void(const QString&)> refused);
    QString peerAddress() const;
    // Waits for a moment at most. None when the connection is gone.
    std::optional<size_t> read(std::span<uint8_t> into);

private:
    Result<void> makeSocket(int& socket, const SrtSettings& settings);
    Result<void> call(const SrtSettings& settings, const std::function<bool()>& isCancelled);
    Result<void> listen(const SrtSettings& settings, const std::function<bool()>& isCancelled);
    void watch(int socket, int events);
    void wait();

    const int poll_;
    int socket_ = -1, listener_ = -1;
    QByteArray streamID_, rest_; // of a packet that did not fit
    std::function<void(const QString&)> refused_;
};

} // namespace vela
