#pragma once

#include "platform/object/Property.h"

namespace vela {

enum class HYNetworkIPType { unspecified, ipv4, ipv6 };
enum class HYNetworkHardwareType { unspecified, ethernet, wifi, loopback, other };

// One network interface with its traffic of the last minute. What observers see changes on the main thread. Rates are
// in megabits per second.
class HYNetworkEndpoint : public Object {
public:
    // `movingAverageCapacity` is the number of rates that the histories keep.
    HYNetworkEndpoint(const QString& interfaceName, const QString& ipAddress, HYNetworkIPType ipType,
                      HYNetworkHardwareType hardwareType, int movingAverageCapacity);

    const QString interfaceName;
    const HYNetworkIPType ipType; // of the first address
    const HYNetworkHardwareType hardwareType;
    Property<QString> ipAddress; // all of them, "10.0.0.1, fe80::1"
    Property<QString> displayName;
    Property<bool> isPrimary{this, "isPrimary"};
    // What both graphs show at full height. Grows in steps and never shrinks.
    Property<double> maximumBandwidthMegabitsPerSecond{this, "maximumBandwidthMegabitsPerSecond", 1.0};
    Property<double> currentUploadMegabitsPerSecond{this, "currentUploadMegabitsPerSecond", 0.0,
                                                    &HYNetworkEndpoint::updateMaximumIfNeeded};
    Property<double> currentDownloadMegabitsPerSecond{this, "currentDownloadMegabitsPerSecond", 0.0,
                                                      &HYNetworkEndpoint::updateMaximumIfNeeded};
    Property<QList<double>> uploadHistory, downloadHistory; // the oldest first

    // Takes the interface's counters and the seconds since they were last taken. The first call only remembers them.
    // For one thread at a time.
    void updateWithTotalBytesReceived(quint64 received, quint64 sent, double timeInterval);

private:
    void updateMaximumIfNeeded();
    void show(double download, double upload);

    const int historyCapacity_;
    quint64 lastTotalBytesReceived_ = 0, lastTotalBytesSent_ = 0;
    bool hasPreviousSample_ = false;
};

} // namespace vela
