#pragma once

#include "platform/object/Granted.h"
#include "platform/object/Result.h"

#include <QByteArray>
#include <functional>
#include <memory>

namespace vela {

// The way to a server for a library that speaks TLS without asking who answers. It makes a plain connection to a port
// of this machine, and what it sends there goes on, encrypted, to a host that has proved who it is.
class TlsTunnel {
public:
    // Waits for the host, ten seconds at most. Errors are sentences for the user. `trusted`: certificates in PEM,
    // beside the system's.
    static Result<std::unique_ptr<TlsTunnel>> open(const Granted<QString>& server, int port,
                                                   const std::function<bool()>& isCancelled,
                                                   const QByteArray& trusted = {});
    ~TlsTunnel();
    // Takes one connection.
    int port() const { return port_; }

private:
    class Session;
    TlsTunnel(std::shared_ptr<Session> session, int port) : session_(std::move(session)), port_(port) {}

    const std::shared_ptr<Session> session_;
    const int port_;
};

} // namespace vela
