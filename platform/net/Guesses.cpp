#include "platform/net/Guesses.h"

#include "platform/net/ThisMachine.h"
#include "platform/threads/HostClock.h"

#include <algorithm>

namespace vela {

namespace {

constexpr int freeGuesses = 10;
constexpr double betweenGuesses = 1, longestWait = 10; // s

template <typename Entry> Entry& entryOf(const QString& key, QHash<QString, Entry>& known) {
    constexpr int most = 1000;
    if (known.size() >= most && !known.contains(key))
        known.erase(std::ranges::min_element(std::as_const(known), {}, &Entry::lastSeen));
    Entry& entry = known[key];
    entry.lastSeen = hostSeconds();
    return entry;
}

} // namespace

Guesses::Guesser Guesses::at(const QString& address, const QString& mark) {
    return {address + mark, networkOf(address) + mark};
}

std::optional<Seconds> Guesses::wait(const Guesser& guesser, const QString& password) {
    const double now = hostSeconds();
    std::lock_guard lock(mutex_);
    const auto found = networks_.find(guesser.network);
    if (found == networks_.end() || found->wrong < freeGuesses || trusted_.value(guesser.address).password == password)
        return Seconds(0);
    const double turn = std::max(now, found->nextTurn);
    if (turn - now > longestWait) return {};
    found->nextTurn = turn + betweenGuesses;
    return Seconds(turn - now);
}

void Guesses::note(const Guesser& guesser, const QString& password, bool isRight) {
    std::lock_guard lock(mutex_);
    if (isRight)
        entryOf(guesser.address, trusted_).password = password;
    else
        ++entryOf(guesser.network, networks_).wrong;
}

} // namespace vela
