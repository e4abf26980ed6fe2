#pragma once

#include "platform/threads/Queue.h"

#include <QHash>
#include <mutex>
#include <optional>

namespace vela {

// Slows down whoever guesses a password. After ten wrong ones a network gets one try a second, and what comes from
// there meanwhile is not even looked at: one machine has as many IPv6 addresses as it likes. An address that has shown
// the password before is not held up. Those that have been quiet for the longest are forgotten. For any thread.
class Guesses {
public:
    struct Guesser {
        QString address, network;
    };
    // One that comes from that address; `mark` tells apart those who share it.
    static Guesser at(const QString& address, const QString& mark = {});

    // How long it has to wait before its try may be checked; none when too many wait already. `password` is the right
    // one, or a digest of it: who has shown another one may have to guess this.
    std::optional<Seconds> wait(const Guesser& guesser, const QString& password);
    void note(const Guesser& guesser, const QString& password, bool isRight);

private:
    struct Network {
        int wrong = 0;
        double nextTurn = 0, lastSeen = 0;
    };
    struct Trusted {
        QString password; // that it has shown
        double lastSeen = 0;
    };

    std::mutex mutex_;
    QHash<QString, Network> networks_;
    QHash<QString, Trusted> trusted_; // by address
};

} // namespace vela
