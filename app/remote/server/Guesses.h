#pragma once

#include "platform/net/HttpServer.h"

namespace vela {

// Slows down whoever guesses the password. After ten wrong ones a network gets one try a second, and what comes from
// there meanwhile is not even looked at: one machine has as many IPv6 addresses as it likes. An address that has shown
// the password before is not held up. Those that have been quiet for the longest are forgotten. For any thread.
struct Guesser {
    QString address, network;
};

// How long a request with a password has to wait before it may be checked; none when too many wait already.
std::optional<Seconds> waitOfGuess(const Guesser& guesser);
void noteGuess(const Guesser& guesser, bool isRight);

} // namespace vela
