#include "app/remote/server/Guesses.h"

#include "app/remote/HYHTTPSecurityProvider.h"
#include "platform/threads/HostClock.h"

namespace vela {

namespace {

constexpr int freeGuesses = 10;
constexpr double betweenGuesses = 1, longestWait = 10; // s

struct Network {
    int wrong = 0;
    double nextTurn = 0, lastSeen = 0;
};

struct Trusted {
    QString password; // the digest of the one that it has shown
    double lastSeen = 0;
};

std::mutex mutex;
auto& networks = *new QHash<QString, Network>;
auto& trusted = *new QHash<QString, Trusted>; // by address

template <typename Entry> Entry& entryOf(const QString& key, QHash<QString, Entry>& known) {
    constexpr int most = 1000;
    if (known.size() >= most && !known.contains(key))
        known.erase(std::ranges::min_element(std::as_const(known), {}, &Entry::lastSeen));
    Entry& entry = known[key];
    entry.lastSeen = hostSeconds();
    return entry;
}

} // namespace

std::optional<Seconds> waitOfGuess(const Guesser& guesser) {
    const QString password = HYHTTPSecurityProvider::shared().hashedPassword();
    const double now = hostSeconds();
    std::lock_guard lock(mutex);
    const auto found = networks.find(guesser.network);
    if (found == networks.end() || found->wrong < freeGuesses || trusted.value(guesser.address).password == password)
        return Seconds(0);
    const double turn = std::max(now, found->nextTurn);
    if (turn - now > longestWait) return {};
    found->nextTurn = turn + betweenGuesses;
    return Seconds(turn - now);
}

void noteGuess(const Guesser& guesser, bool isRight) {
    const QString password = HYHTTPSecurityProvider::shared().hashedPassword();
    std::lock_guard lock(mutex);
    if (isRight)
        entryOf(guesser.address, trusted).password = password;
    else
        ++entryOf(guesser.network, networks).wrong;
}

} // namespace vela
