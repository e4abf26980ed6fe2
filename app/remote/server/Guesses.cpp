#include "app/remote/server/Guesses.h"

#include "app/remote/HYHTTPSecurityProvider.h"
#include "platform/threads/HostClock.h"

namespace vela {

namespace {

constexpr int freeGuesses = 10, mostClients = 1000;
constexpr double betweenGuesses = 1, longestWait = 10; // s

struct Client {
    int wrong = 0;
    double nextTurn = 0, lastSeen = 0;
    QString knownPassword; // the digest of the one that it has shown
};

std::mutex mutex;
auto& clients = *new QHash<QString, Client>;

// Clients that have shown the password are kept the longest.
void forgetOne() {
    const auto age = [](const Client& each) { return std::pair(!each.knownPassword.isEmpty(), each.lastSeen); };
    clients.erase(std::ranges::min_element(std::as_const(clients), {}, age));
}

} // namespace

std::optional<Seconds> waitOfGuess(const QString& client) {
    const QString password = HYHTTPSecurityProvider::shared().hashedPassword();
    const double now = hostSeconds();
    std::lock_guard lock(mutex);
    const auto found = clients.find(client);
    if (found == clients.end() || found->wrong < freeGuesses || found->knownPassword == password) return Seconds(0);
    const double turn = std::max(now, found->nextTurn);
    if (turn - now > longestWait) return {};
    found->nextTurn = turn + betweenGuesses;
    return Seconds(turn - now);
}

void noteGuess(const QString& client, bool isRight) {
    const QString password = HYHTTPSecurityProvider::shared().hashedPassword();
    std::lock_guard lock(mutex);
    if (clients.size() >= mostClients && !clients.contains(client)) forgetOne();
    Client& known = clients[client];
    if (isRight)
        known = {.knownPassword = password};
    else
        ++known.wrong;
    known.lastSeen = hostSeconds();
}

} // namespace vela
