#pragma once

#include "platform/net/sockets/Transport.h"

#include <array>

namespace vela {

// Carries bytes between two connections, both ways, until the near one ends.
class Relay : public std::enable_shared_from_this<Relay> {
public:
    Transport near, far;

    // Both must be connected. From then on the relay keeps itself alive.
    void begin();
    void close();

private:
    using Buffer = std::array<char, 16384>;

    void carry(Transport& from, Transport& to, Buffer& buffer);
    void pass(Transport& from, Transport& to, Buffer& buffer, size_t begin, size_t end);

    Buffer in_, out_;
};

} // namespace vela
