#pragma once

#include "platform/object/Result.h"

#include <functional>
#include <sys/socket.h>
#include <vector>

// The way to other machines for all but web requests, whose library has its own. These functions wait, and ask every
// few milliseconds whether their caller still does.

namespace vela {

struct HostAddress {
    sockaddr_storage storage{}; // with the port
    socklen_t size = 0;

    const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&storage); }
    QString text() const; // without it
};

// The addresses of a host, which may itself be one; none when nobody knows it, or it is over first. No name waits for
// another. `isUnknown` becomes true when there is no such host: without a network nobody can tell.
std::vector<HostAddress> addressesOf(const QString& host, int port, const std::function<bool()>& isOver,
                                     bool* isUnknown = nullptr);

// Connects by TCP to whichever answers first: they are tried in their order, each a little after the one before, or at
// once when that has failed. Answers a socket that never blocks, or else what says most about why there is none.
Result<int> connectToFirst(const std::vector<HostAddress>& addresses, const std::function<bool()>& isOver);

} // namespace vela
