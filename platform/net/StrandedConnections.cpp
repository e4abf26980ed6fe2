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

// Only when others can be made in their place. Until then the address may come back, and they go on.
void endThoseThatAreLost() {
    if (reachabilityFlags() != 0) endConnectionsFrom(isGone);
}

// The address of this machine that a TCP connection was made from. Empty for all other files.
QString ownAddressOf(int socket) {
    int protocol = 0;
    socklen_t size = sizeof protocol;
    HostAddress own{.size = sizeof own.storage}, peer{.size = sizeof peer.storage};
    const bool isConnection = getsockopt(socket, SOL_SOCKET, SO_PROTOCOL, &protocol, &size) == 0 &&
                              protocol == IPPROTO_TCP &&
                              getpeername(socket, reinterpret_cast<sockaddr*>(&peer.storage), &peer.size) == 0 &&
                              getsockname(socket, reinterpret_cast<sockaddr*>(&own.storage), &own.size) == 0;
    return isConnection ? own.text() : QString();
}

} // namespace

Token endStrandedConnections() {
    const Queue queue(QStringLiteral("Stranded connections"), Queue::Serial, Queue::Quality::Utility);
    // After the last of several changes: the address may have gone with any of them.
    return observeNetworkChanges(queue, [queue, calm = std::make_shared<Timer>()] {
        *calm = Timer::once(queue, patience, endThoseThatAreLost);
    });
}

// Also those of libraries, which is why it looks at all files.
void endConnectionsFrom(const std::function<bool(const QString& address)>& isOneOfThem) {
    std::error_code error;
    for (std::filesystem::directory_iterator file("/proc/self/fd", error), end; !error && file != end;
         file.increment(error)) {
        const int socket = std::atoi(file->path().filename().c_str());
        const QString own = ownAddressOf(socket);
        // By the time that this is known, the number may be that of a new connection, which is from another address.
        if (own.isEmpty() || !isOneOfThem(own) || ownAddressOf(socket) != own) continue;
        // Whoever waits for an answer hears of it. With no end for writing, the first library that still writes would
        // raise the signal that ends the program.
        shutdown(socket, SHUT_RD);
    }
}

} // namespace vela
