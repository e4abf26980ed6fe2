#include "app/base/shell/network/HYNetworkMonitor.h"

#include "platform/threads/HostClock.h"

#include <set>

namespace vela {

namespace {

HYNetworkHardwareType hardwareType(NetworkInterface::Kind kind) {
    switch (kind) {
    case NetworkInterface::Unknown:
        return HYNetworkHardwareType::unspecified;
    case NetworkInterface::Ethernet:
        return HYNetworkHardwareType::ethernet;
    case NetworkInterface::Wifi:
        return HYNetworkHardwareType::wifi;
    case NetworkInterface::Loopback:
        return HYNetworkHardwareType::loopback;
    case NetworkInterface::Other:
        return HYNetworkHardwareType::other;
    }
    return HYNetworkHardwareType::unspecified;
}

QString displayNameFor(const NetworkInterface& interface, const QStringList& defaultRoutes) {
    switch (defaultRoutes.indexOf(interface.name)) {
    case 0:
        return QStringLiteral("Primary Interface (%1)").arg(interface.name);
    case 1:
        return QStringLiteral("Secondary Interface (%1)").arg(interface.name);
    default:
        return interface.kind == NetworkInterface::Loopback ? QStringLiteral("Loopback") : interface.name;
    }
}

template <typename T> void setIfChanged(Property<T>& property, const T& value) {
    if (property() != value) property = value;
}

} // namespace

HYNetworkMonitor& HYNetworkMonitor::sharedMonitor() {
    static const auto monitor = make<HYNetworkMonitor>();
    return *monitor;
}

void HYNetworkMonitor::startMonitoring() {
    if (scanTimer_.isActive()) return;
    const Seconds interval(scanIntervalSeconds > 0 ? scanIntervalSeconds : 1.0);
    auto scan = [weak = weakOf(this)] {
        if (auto self = weak.lock()) self->performScan(networkInterfaces(), defaultRouteInterfaces(), hostSeconds());
    };
    scanTimer_ = Timer(scanQueue_, interval, scan, Seconds(0), interval / 10);
}

void HYNetworkMonitor::stopMonitoring() {
    scanTimer_.cancel();
}

void HYNetworkMonitor::clearAllEndpoints() {
    stopMonitoring();
    // After a scan that may still be running.
    scanQueue_.async([self = refOf(this)] {
        self->endpoints_.clear();
        self->lastMeasured_.clear();
        self->lastScan_ = 0;
        self->publishEndpointSnapshotOnMainThread();
    });
}

void HYNetworkMonitor::performScan(const QList<NetworkInterface>& interfaces, const QStringList& defaultRoutes,
                                   double now) {
    const double elapsed = lastScan_ > 0 ? now - lastScan_ : 0;
    lastScan_ = now;
    if (interfaces.isEmpty()) return; // could not be read
    std::set<QString> seen;
    for (auto& interface : interfaces) {
        if (!interface.isUp || interface.addresses.isEmpty()) continue;
        seen.insert(interface.name);
        noteInterface(interface, defaultRoutes);
        if (elapsed > 0) measure(interface, now, elapsed);
    }
    std::erase_if(endpoints_, [&](auto& entry) { return !seen.contains(entry.first); });
    publishEndpointSnapshotOnMainThread();
}

void HYNetworkMonitor::noteInterface(const NetworkInterface& interface, const QStringList& defaultRoutes) {
    auto& endpoint = endpoints_[interface.name];
    if (!endpoint) {
        const auto& first = interface.addresses.first();
        endpoint = make<HYNetworkEndpoint>(interface.name, first.text,
                                           first.isIPv6 ? HYNetworkIPType::ipv6 : HYNetworkIPType::ipv4,
                                           hardwareType(interface.kind), movingAverageCapacity);
    }
    QString addresses = endpoint->ipAddress;
    for (auto& address : interface.addresses)
        if (!addresses.contains(address.text)) addresses += ", " + address.text;
    setIfChanged(endpoint->ipAddress, addresses);
    setIfChanged(endpoint->displayName, displayNameFor(interface, defaultRoutes));
    setIfChanged(endpoint->isPrimary, defaultRoutes.value(0) == interface.name);
}

void HYNetworkMonitor::measure(const NetworkInterface& interface, double now, double elapsed) {
    if (!interface.bytesReceived || !interface.bytesSent) return;
    const double before = std::exchange(lastMeasured_[interface.name], now);
    const double interval = before > 0 && now > before ? now - before : elapsed;
    endpoints_[interface.name]->updateWithTotalBytesReceived(*interface.bytesReceived, *interface.bytesSent, interval);
}

void HYNetworkMonitor::publishEndpointSnapshotOnMainThread() {
    QList<Ref<HYNetworkEndpoint>> snapshot;
    for (auto& [name, endpoint] : endpoints_) snapshot.append(endpoint);
    Queue::main().async([weak = weakOf(this), snapshot] {
        if (auto self = weak.lock()) self->networkEndpoints = snapshot;
    });
}

} // namespace vela
