#pragma once

#include "app/base/shell/network/HYNetworkEndpoint.h"
#include "platform/net/NetworkStatus.h"

#include <map>

namespace vela {

// Lists the network interfaces that are up and have an address, and measures their traffic once a second while it runs.
class HYNetworkMonitor : public Object {
public:
    static HYNetworkMonitor& sharedMonitor();

    // For the main thread. Starting twice makes no difference; a stop keeps what is known.
    void startMonitoring();
    void stopMonitoring();
    void clearAllEndpoints(); // stops, too

    // In the order of their names. Changes on the main thread.
    ListProperty<Ref<HYNetworkEndpoint>> networkEndpoints{this, "networkEndpoints"};

    double scanIntervalSeconds = 1.0;
    int movingAverageCapacity = 60; // samples that a new endpoint keeps

    // What the timer does with the system's present state. `defaultRoutes` are the interfaces that lead to the world,
    // the preferred one first; `now` is in seconds.
    void performScan(const QList<NetworkInterface>& interfaces, const QStringList& defaultRoutes, double now);

private:
    void noteInterface(const NetworkInterface& interface, const QStringList& defaultRoutes);
    void measure(const NetworkInterface& interface, double now, double elapsed);
    void publishEndpointSnapshotOnMainThread();

    const Queue scanQueue_{QStringLiteral("HYNetworkMonitor"), Queue::Serial, Queue::Quality::Utility};
    Timer scanTimer_;

    // Touched by the scans alone, which come one after the other.
    std::map<QString, Ref<HYNetworkEndpoint>> endpoints_;
    std::map<QString, double> lastMeasured_;
    double lastScan_ = 0;
};

} // namespace vela
