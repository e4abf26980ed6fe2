#include "app/base/shell/network/Reachability.h"

#include "platform/net/NetworkStatus.h"

namespace vela {

namespace {

bool isReachable(unsigned flags) {
    constexpr unsigned needsDialling = ReachabilityConnectionRequired | ReachabilityTransientConnection;
    return (flags & ReachabilityReachable) && (flags & needsDialling) != needsDialling;
}

} // namespace

QString textOf(NetworkStatus status) {
    switch (status) {
    case NetworkStatus::notReachable:
        return QStringLiteral("No Connection");
    case NetworkStatus::reachableViaWiFi:
        return QStringLiteral("WiFi");
    case NetworkStatus::reachableViaWWAN:
        return QStringLiteral("Cellular");
    }
    return {};
}

Reachability::Reachability(const QString& hostname)
    : Reachability(Source{[hostname] { return reachabilityFlags(hostname); }, &observeNetworkChanges}) {}

Reachability::Reachability(Source reachabilityRef)
    : source_(std::move(reachabilityRef)), reachabilitySerialQueue_(QStringLiteral("Reachability")) {}

Result<void> Reachability::startNotifier() {
    std::lock_guard lock(mutex_);
    if (news_) return {};
    // The flags are read away from the main thread, which must not wait for a name server.
    news_ = source_.observe(reachabilitySerialQueue_, [weak = weakOf(this)] {
        auto self = weak.lock();
        if (!self) return;
        Queue::main().async([weak, flags = self->source_.flags()] {
            if (auto self = weak.lock()) self->reachabilityChanged(flags);
        });
    });
    if (!news_) return Error(ReachabilityErrorDomain, unableToSetCallback);
    reachabilitySerialQueue_.async([weak = weakOf(this)] {
        if (auto self = weak.lock()) self->reachabilityChanged(self->source_.flags());
    });
    return {};
}

void Reachability::stopNotifier() {
    std::lock_guard lock(mutex_);
    news_.reset();
}

void Reachability::reachabilityChanged(unsigned flags) {
    {
        std::lock_guard lock(mutex_);
        if (!news_ || previousFlags_ == flags) return;
        previousFlags_ = flags;
    }
    auto& call = vela::isReachable(flags) ? whenReachable : whenUnreachable;
    if (call) call(*this);
    notificationCenter->post(ReachabilityChangedNotification, this);
}

bool Reachability::isReachable() const {
    return vela::isReachable(source_.flags());
}

bool Reachability::isReachableViaWiFi() const {
    return source_.flags() & ReachabilityReachable;
}

NetworkStatus Reachability::currentReachabilityStatus() const {
    return isReachable() ? NetworkStatus::reachableViaWiFi : NetworkStatus::notReachable;
}

QString Reachability::description() const {
    const unsigned flags = source_.flags();
    auto letter = [flags](unsigned flag, char shown) { return QLatin1Char(flags & flag ? shown : '-'); };
    return QStringLiteral("-") + letter(ReachabilityReachable, 'R') + ' ' +
           letter(ReachabilityConnectionRequired, 'c') + letter(ReachabilityTransientConnection, 't') +
           letter(ReachabilityInterventionRequired, 'i') + letter(ReachabilityConnectionOnTraffic, 'C') +
           letter(ReachabilityConnectionOnDemand, 'D') + letter(ReachabilityIsLocalAddress, 'l') +
           letter(ReachabilityIsDirect, 'd');
}

} // namespace vela
