#pragma once

#include "platform/net/HttpServer.h"

namespace vela {

// Slows down whoever guesses the password. After ten wrong ones in a row a client gets one try a second, and what it
// sends meanwhile is not even looked at. A client that has shown the password before is not held up. When there are
// very many, those that have been quiet for the longest are forgotten. For any thread.

// How long a request with a password has to wait before it may be checked; none when too many wait already.
std::optional<Seconds> waitOfGuess(const QString& client);
void noteGuess(const QString& client, bool isRight);

} // namespace vela
