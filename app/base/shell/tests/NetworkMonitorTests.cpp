#include "app/base/shell/network/HYNetworkMonitor.h"
#include "platform/testing/Testing.h"

#include <gtest/gtest.h>

using namespace vela;
using vela::testing::spinUntil;

TEST(NetworkEndpoint, TurnsCountersIntoRates) {
    auto endpoint =
        make<HYNetworkEndpoint>("en0", "10.0.0.1", HYNetworkIPType::ipv4, HYNetworkHardwareType::ethernet, 3);
    struct {
        quint64 received, sent;
        double seconds, download, upload, maximum;
    } steps[] = {
        {1'000'000, 0, 1, 0, 0, 1},         // only remembered
        {9'999'999, 0, 0, 0, 0, 1},         // no time has passed
        {2'250'000, 125'000, 1, 10, 1, 10}, //
        {250'000, 250'000, 1, 0, 1, 10},    // the received counter began anew
        {500'000, 3'250'000, 2, 1, 12, 25}, //
        {500'000, 3'250'000, 1, 0, 0, 25},  //
        {500'000, 1'546'375'000, 1, 0, 12345, 15000},
    };
    for (auto& [received, sent, seconds, download, upload, maximum] : steps) {
        endpoint->updateWithTotalBytesReceived(received, sent, seconds);
        EXPECT_DOUBLE_EQ(endpoint->currentDownloadMegabitsPerSecond, download) << received;
        EXPECT_DOUBLE_EQ(endpoint->currentUploadMegabitsPerSecond, upload) << sent;
        EXPECT_DOUBLE_EQ(endpoint->maximumBandwidthMegabitsPerSecond, maximum) << sent;
    }
    EXPECT_EQ(endpoint->uploadHistory(), QList<double>({12, 0, 12345}));
    EXPECT_EQ(endpoint->downloadHistory(), QList<double>({1, 0, 0}));
}

TEST(NetworkEndpoint, FullScaleGrowsInSteps) {
    std::pair<double, double> cases[] = {{0.5, 1},       {1, 1},         {3.2, 5}, {120, 150},
                                         {10000, 10000}, {12345, 15000}, {40, 1}};
    for (auto& [rate, maximum] : cases) {
        auto endpoint = make<HYNetworkEndpoint>("a", "", HYNetworkIPType::ipv4, HYNetworkHardwareType::other, 1);
        endpoint->currentUploadMegabitsPerSecond = rate;
        EXPECT_DOUBLE_EQ(endpoint->maximumBandwidthMegabitsPerSecond, rate == 40 ? 50 : maximum);
    }
}

namespace {

using Interface = NetworkInterface;

Interface interface(const char* name, Interface::Kind kind, QList<Interface::Address> addresses, quint64 received = 0) {
    return {name, kind, true, addresses, received, 0};
}

std::string list(const HYNetworkMonitor& monitor) {
    QStringList result;
    for (auto& endpoint : monitor.networkEndpoints())
        result += endpoint->displayName() + ": " + endpoint->ipAddress() + (endpoint->isPrimary() ? " *" : "");
    return result.join("; ").toStdString();
}

} // namespace

TEST(NetworkMonitor, KeepsAnEndpointForEachInterfaceWithAnAddress) {
    auto monitor = make<HYNetworkMonitor>();
    const Interface wire =
        interface("eth0", Interface::Ethernet, {{"fe80::1", true}, {"10.0.0.12"}, {"10.0.0.1"}}, 1'000'000);
    const Interface radio = interface("wlan0", Interface::Wifi, {{"10.0.0.3"}});
    Interface down = interface("eth1", Interface::Ethernet, {{"10.0.0.4"}});
    down.isUp = false;
    const QList<Interface> all{wire, interface("lo", Interface::Loopback, {{"127.0.0.1"}}), radio, down,
                               interface("br0", Interface::Other, {})};
    monitor->performScan(all, {"eth0", "wlan0"}, 100);
    ASSERT_TRUE(spinUntil([&] { return !monitor->networkEndpoints.isEmpty(); }));
    EXPECT_EQ(list(*monitor), "Primary Interface (eth0): fe80::1, 10.0.0.12 *; Loopback: 127.0.0.1; "
                              "Secondary Interface (wlan0): 10.0.0.3");
    auto first = monitor->networkEndpoints.at(0);
    EXPECT_EQ(first->ipType, HYNetworkIPType::ipv6);
    EXPECT_EQ(first->hardwareType, HYNetworkHardwareType::ethernet);

    // Counters count from the second scan on, and give a rate with the third.
    Interface busy = wire;
    for (int second = 101; second <= 102; second++) {
        busy.bytesReceived = *busy.bytesReceived + 1'250'000;
        EXPECT_EQ(first->currentDownloadMegabitsPerSecond, 0);
        monitor->performScan({busy, radio}, {"wlan0"}, second);
    }
    EXPECT_DOUBLE_EQ(first->currentDownloadMegabitsPerSecond, 10);
    ASSERT_TRUE(spinUntil([&] { return monitor->networkEndpoints.size() == 2; }));
    EXPECT_EQ(list(*monitor), "eth0: fe80::1, 10.0.0.12; Primary Interface (wlan0): 10.0.0.3 *");
    EXPECT_EQ(monitor->networkEndpoints.at(0), first);

    monitor->performScan({}, {}, 103); // could not be read
    monitor->performScan({radio}, {}, 104);
    ASSERT_TRUE(spinUntil([&] { return monitor->networkEndpoints.size() == 1; }));
}

TEST(NetworkMonitor, ScansWhileItRuns) {
    auto monitor = make<HYNetworkMonitor>();
    monitor->scanIntervalSeconds = 0.02;
    monitor->startMonitoring();
    monitor->startMonitoring();
    auto loopback = [&]() -> Ref<HYNetworkEndpoint> {
        for (auto& endpoint : monitor->networkEndpoints())
            if (endpoint->hardwareType == HYNetworkHardwareType::loopback) return endpoint;
        return nullptr;
    };
    ASSERT_TRUE(spinUntil([&] { return bool(loopback()); }));
    EXPECT_EQ(loopback()->displayName(), "Loopback");

    monitor->clearAllEndpoints();
    ASSERT_TRUE(spinUntil([&] { return monitor->networkEndpoints.isEmpty(); }));
    spinUntil([&] { return !monitor->networkEndpoints.isEmpty(); }, 100);
    EXPECT_TRUE(monitor->networkEndpoints.isEmpty());
    monitor->startMonitoring();
    EXPECT_TRUE(spinUntil([&] { return bool(loopback()); }));
}
