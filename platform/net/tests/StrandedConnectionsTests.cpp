#include "platform/net/StrandedConnections.h"

#include "platform/data/FileDescriptor.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>

using namespace vela;

namespace {

sockaddr_in at(const char* address, in_port_t port = 0) {
    return {.sin_family = AF_INET, .sin_port = port, .sin_addr = {inet_addr(address)}, .sin_zero = {}};
}

// From that address of this machine.
int connectionTo(int listener, const char* from) {
    const int made = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const sockaddr_in own = at(from);
    sockaddr_in there{};
    socklen_t size = sizeof there;
    EXPECT_EQ(bind(made, reinterpret_cast<const sockaddr*>(&own), sizeof own), 0);
    EXPECT_EQ(getsockname(listener, reinterpret_cast<sockaddr*>(&there), &size), 0);
    there = at("127.0.0.1", there.sin_port);
    EXPECT_EQ(connect(made, reinterpret_cast<const sockaddr*>(&there), sizeof there), 0);
    return made;
}

} // namespace

TEST(StrandedConnections, AreLostAndNoOthers) {
    const FileDescriptor listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    ASSERT_EQ(listen(listener, 4), 0);
    const FileDescriptor wifi(connectionTo(listener, "127.0.0.2")), cable(connectionTo(listener, "127.0.0.3"));
    endConnectionsFrom([](const QString& address) { return address == "127.0.0.2"; });
    char byte = 0;
    EXPECT_EQ(recv(wifi, &byte, 1, MSG_DONTWAIT), 0);
    EXPECT_EQ(recv(cable, &byte, 1, MSG_DONTWAIT), -1) << "it still waits for something";
    EXPECT_EQ(send(cable, &byte, 1, MSG_NOSIGNAL), 1);
}
