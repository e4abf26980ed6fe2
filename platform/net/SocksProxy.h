#pragma once

#include <functional>
#include <memory>

namespace vela {

// The way to the network for a library that runs what strangers have written. It is a SOCKS proxy on a port of this
// machine, and lets nobody reach the machine itself by a name that pretends to lead elsewhere: it looks names up, and
// connects to just the addresses that it has checked.
class SocksProxy {
public:
    // The function says whether those who ask for this machine openly, such as for "localhost", get to the port. Any
    // thread calls it.
    explicit SocksProxy(std::function<bool(int port)> isOpenHere);
    ~SocksProxy();
    // 0 when this machine had no free port.
    int port() const { return port_; }

private:
    class Listener;
    const std::shared_ptr<Listener> listener_;
    int port_ = 0;
};

} // namespace vela
