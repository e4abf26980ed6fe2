#pragma once

#include "platform/object/Granted.h"
#include "platform/object/Result.h"

#include <atomic>
#include <span>

namespace vela {

struct SrtSettings {
    bool listens = false;
    QString host;              // whom a caller calls
    int port = 0, latency = 0; // ms
    QString streamID, passphrase;
};

// Connects with one sender at a time, whose stream comes by SRT. For one thread. Errors are sentences for the user.
class SrtConnection {
public:
    SrtConnection();
    ~SrtConnection();
    SrtConnection(const SrtConnection&) = delete;

    // A cancelled call fails too.
    Result<void> call(const Granted<SrtSettings>& settings, const std::function<bool()>& isCancelled);
    // Takes the port for as long as this lives. A caller that names another stream than ours is turned away, which
    // `refused` hears on any thread.
    Result<void> listen(const Granted<SrtSettings>& settings, std::function<void(const QString&)> refused);
    // Leaves the sender, and waits for the next one. Fails only when cancelled.
    Result<void> accept(const std::function<bool()>& isCancelled);
    QString peerAddress() const;
    // Waits for a moment at most. None when the connection is gone.
    std::optional<size_t> read(std::span<uint8_t> into);

private:
    Result<void> makeSocket(std::atomic<int>& socket, const SrtSettings& settings);
    void watch(int socket, int events);
    void wait();

    const int poll_;
    std::atomic<int> socket_ = -1, listener_ = -1; // the library's threads ask whether a sender is there
    QByteArray streamID_, rest_;                   // of a packet that did not fit
    std::function<void(const QString&)> refused_;
};

} // namespace vela
