#include "platform/net/StrandedConnections.h"

#include "platform/net/Connecting.h"
#include "platform/net/NetworkStatus.h"
#include "platform/net/ThisMachine.h"

#include <cstdlib>
#include <filesystem>
#include <netinet/in.h>

namespace vela {

namespace {

constexpr Seconds patience(3); // a plug that sits loose brings the address back

bool isGone(const QString& address) {
    return !isOwnAddress(address) && !networkInterfaces().isEmpty(); // else they could not be read
}

bool isConnected(int socket) {
    int protocol = 0;
    socklen_t size = sizeof protocol;
    HostAddress peer{.size = sizeof peer.storage};
    return getsockopt(socket, SOL_SOCKET, SO_PROTOCOL, &protocol, &size) == 0 && protocol == IPPROTO_TCP &&
           getpeername(socket, reinterpret_cast<sockaddr*>(&peer.storage), &peer.size) == 0;
}

} // namespace

Token endStrandedConnections() {
    const Queue queue(QStringLiteral("Stranded connections"), Queue::Serial, Queue::Quality::Utility);
    return observeNetworkChanges(queue, [queue] { queue.after(patience, [] { endConnectionsFrom(isGone); }); });
}

// Also those of libraries, which is why it looks at all files.
void endConnectionsFrom(const std::function<bool(const QString& address)>& isOneOfThem) {
    std::error_code error;
    for (std::filesystem::directory_iterator file("/proc/self/fd", error), end; !error && file != end;
         file.increment(error)) {
        const int socket = std::atoi(file->path().filename().c_str());
        HostAddress own{.size = sizeof own.storage};
        if (isConnected(socket) && getsockname(socket, reinterpret_cast<sockaddr*>(&own.storage), &own.size) == 0 &&
            isOneOfThem(own.text()))
            shutdown(socket, SHUT_RDWR);
    }
}

} // namespace vela
