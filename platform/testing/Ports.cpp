#include "platform/testing/Ports.h"

#include <QFile>
#include <arpa/inet.h>
#include <atomic>
#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace vela::testing {

namespace {

constexpr int firstPort = 10000;

// The system gives the ports from there on to whoever connects or listens without naming one.
int firstPortOfSystem() {
    QFile range(QStringLiteral("/proc/sys/net/ipv4/ip_local_port_range"));
    const int first = range.open(QFile::ReadOnly) ? range.readAll().simplified().split(' ').value(0).toInt() : 0;
    return first > firstPort + 1000 ? first : 32768;
}

bool isFree(int port, int type) {
    const int probe = socket(AF_INET, type | SOCK_CLOEXEC, 0);
    const int yes = 1; // else a port of which only finished connections are left counts as taken
    if (type == SOCK_STREAM) setsockopt(probe, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    const sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(uint16_t(port)), .sin_addr = {}, .sin_zero = {}};
    const bool free = bind(probe, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
    close(probe);
    return free;
}

// A name that only one process can hold, and that the system takes back when the process ends, however it ends.
bool claim(int port) {
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    const int length = std::snprintf(address.sun_path + 1, sizeof address.sun_path - 1, "velaCast test port %d", port);
    const int holder = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    const auto size = socklen_t(offsetof(sockaddr_un, sun_path) + 1 + size_t(length));
    if (bind(holder, reinterpret_cast<const sockaddr*>(&address), size) == 0) return true; // held open from here on
    close(holder);
    return false;
}

} // namespace

int reservedPort() {
    static const int count = firstPortOfSystem() - firstPort;
    static std::atomic next{int(getpid() * 37L % count)};
    for (int tries = 0; tries < count; ++tries) {
        const int port = firstPort + next++ % count;
        if (claim(port) && isFree(port, SOCK_STREAM) && isFree(port, SOCK_DGRAM)) return port;
    }
    std::abort(); // every port of the machine is taken
}

} // namespace vela::testing
