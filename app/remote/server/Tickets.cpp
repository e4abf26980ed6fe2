#include "app/remote/server/Tickets.h"

#include "app/remote/HYHTTPSecurityProvider.h"
#include "app/remote/server/RemoteRoute.h"
#include "platform/data/Json.h"
#include "platform/net/ThisMachine.h"
#include "platform/threads/HostClock.h"

#include <QRandomGenerator>

namespace vela {

namespace {

constexpr double lifetime = 60; // s

std::mutex mutex;
auto& tickets = *new QHash<QByteArray, double>; // with their ends

// What the browser shows from then on. Whoever may ask for it could also make it.
void sendDigest(const RemoteExchange& exchange) {
    const QVariantMap answer{{"digest", HYHTTPSecurityProvider::shared().hashedPassword()}};
    exchange.send({200, {{"Content-Type", "application/json"}}, writeJson(answer).valueOr({})});
}

const bool added = addRemoteRoute({"/api/v1/password-digest", {"GET"}, sendDigest});

} // namespace

QByteArray newTicket() {
    quint32 numbers[4];
    QRandomGenerator::system()->fillRange(numbers);
    const QByteArray ticket = QByteArray(reinterpret_cast<const char*>(numbers), sizeof numbers).toHex();
    std::lock_guard lock(mutex);
    tickets.insert(ticket, hostSeconds() + lifetime);
    return ticket;
}

bool redeemTicket(const HttpServerRequest& request) {
    if (!isOwnAddress(request.peerAddress)) return false;
    std::lock_guard lock(mutex);
    tickets.removeIf([now = hostSeconds()](const auto& each) { return each.value() < now; });
    return tickets.remove(request.headers.value("X-VelaCast-Ticket"));
}

} // namespace vela
