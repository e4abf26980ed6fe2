#include "platform/net/NetworkStatus.h"
#include "platform/testing/Testing.h"

#include <gtest/gtest.h>
#include <sched.h>

using namespace vela;
using vela::testing::spinUntil;

namespace {

// Runs the test on a thread with a network of its own, where interfaces can come and go.
void inOwnNetwork(const std::function<void()>& test) {
    std::thread([&] {
        if (unshare(CLONE_NEWNET) == 0 || unshare(CLONE_NEWUSER | CLONE_NEWNET) == 0)
            test();
        else
            std::puts("no right to make a network; nothing tested");
    }).join();
}

void run(const char* command) {
    EXPECT_EQ(std::system(command), 0) << command;
}

} // namespace

TEST(NetworkStatus, FollowsTheRoutes) {
    inOwnNetwork([] {
        std::atomic<int> changes = 0;
        auto token = observeNetworkChanges(Queue(QStringLiteral("changes")), [&] { changes++; });
        EXPECT_EQ(reachabilityFlags(), 0u);
        EXPECT_EQ(reachabilityFlags(QStringLiteral("192.0.2.9")), 0u);

        run("ip link set lo up && ip link add vela0 type veth peer name vela1 && ip address add 192.0.2.1/24 dev vela0 "
            "&& "
            "ip link set vela0 up && ip link set vela1 up && ip route add default via 192.0.2.2");
        EXPECT_EQ(reachabilityFlags(), ReachabilityReachable);
        EXPECT_EQ(reachabilityFlags(QStringLiteral("192.0.2.9")), ReachabilityReachable | ReachabilityIsDirect);
        EXPECT_EQ(reachabilityFlags(QStringLiteral("127.0.0.1")),
                  ReachabilityReachable | ReachabilityIsDirect | ReachabilityIsLocalAddress);
        EXPECT_EQ(defaultRouteInterfaces(), QStringList("vela0"));
        auto eventually = [&](auto condition) {
            for (int i = 0; i < 6000 && !condition(); i++) std::this_thread::sleep_for(std::chrono::milliseconds(10));
            return condition();
        };
        EXPECT_TRUE(eventually([&] { return changes > 0; }));

        const int before = changes;
        run("ip link set vela0 down");
        EXPECT_TRUE(eventually([&] { return changes > before; }));
        EXPECT_EQ(reachabilityFlags(), 0u);
    });
}

TEST(NetworkStatus, ListsInterfacesWithTheirCounters) {
    auto all = networkInterfaces();
    auto loopback = std::ranges::find(all, NetworkInterface::Loopback, &NetworkInterface::kind);
    ASSERT_NE(loopback, all.end());
    EXPECT_TRUE(loopback->isUp);
    EXPECT_EQ(loopback->addresses.value(0).text, "127.0.0.1");
    EXPECT_TRUE(loopback->bytesReceived && loopback->bytesSent);
}

TEST(NetworkStatus, NamesTheAddressAtWhichPhonesFindThisMachine) {
    using enum NetworkInterface::Kind;
    const auto interface = [](const char* name, NetworkInterface::Kind kind, const char* address, bool hasNeighbours) {
        return NetworkInterface{
            .name = name, .kind = kind, .isUp = true, .addresses = {{address, false}}, .hasNeighbours = hasNeighbours};
    };
    const auto loopback = interface("lo", Loopback, "127.0.0.1", false), cable = interface("eth0", Ethernet, "a", true),
               wifi = interface("wlan0", Wifi, "b", true), vpn = interface("tun0", Unknown, "c", false),
               bridge = interface("br0", Other, "d", true);
    const struct {
        QList<NetworkInterface> interfaces;
        QStringList defaultRoutes;
        const char* address;
    } cases[] = {{{loopback}, {}, ""},
                 {{loopback, cable, wifi}, {"wlan0", "eth0"}, "b"},
                 {{loopback, bridge, wifi}, {}, "b"}, // behind a hotspot of its own
                 {{loopback, cable, bridge}, {"br0"}, "d"},
                 {{loopback, vpn, wifi}, {"tun0", "wlan0"}, "b"},
                 {{loopback, vpn, wifi}, {"tun0"}, "b"},
                 {{loopback, vpn}, {"tun0"}, "c"}};
    for (const auto& each : cases)
        EXPECT_EQ(addressForOthers(each.interfaces, each.defaultRoutes), each.address) << &each - cases;
}
