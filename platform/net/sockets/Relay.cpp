#include "platform/net/sockets/Relay.h"

namespace vela {

void Relay::begin() {
    carry(near, far, out_);
    carry(far, near, in_);
}

void Relay::close() {
    near.close();
    far.close();
}

void Relay::carry(Transport& from, Transport& to, Buffer& buffer) {
    from.readSome(asio::buffer(buffer),
                  [self = shared_from_this(), &from, &to, &buffer](ErrorCode error, size_t count) {
                      if (!error) return self->pass(from, to, buffer, 0, count);
                      // What the far end sent last is still on its way to the near one, which then ends too.
                      &from == &self->far ? to.endSending() : self->close();
                  });
}

void Relay::pass(Transport& from, Transport& to, Buffer& buffer, size_t begin, size_t end) {
    if (begin == end) return carry(from, to, buffer);
    to.writeSome({asio::buffer(buffer.data() + begin, end - begin)},
                 [self = shared_from_this(), &from, &to, &buffer, begin, end](ErrorCode error, size_t count) {
                     error ? self->close() : self->pass(from, to, buffer, begin + count, end);
                 });
}

} // namespace vela
