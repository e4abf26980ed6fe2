#include "app/base/shell/network/ReachabilityService.h"
#include "platform/net/HttpClient.h"
#include "platform/net/NetworkStatus.h"
#include "platform/testing/Testing.h"
#include "platform/threads/MainThread.h"

#include <gtest/gtest.h>

using namespace vela;
using vela::testing::spinUntil;

namespace {

// A network that a test switches.
struct Network {
    std::atomic<unsigned> flags = 0;
    Queue queue;
    Block changed;
    int observers = 0;

    Reachability::Source source() {
        return {[this] { return flags.load(); },
                [this](const Queue& on, Block handler) {
                    queue = on;
                    changed = handler;
                    observers++;
                    return Token([this] { observers--; });
                }};
    }
    void become(unsigned newFlags) {
        flags = newFlags;
        queue.async(changed);
    }
};

constexpr unsigned Reachable = ReachabilityReachable;
constexpr unsigned Dialled = ReachabilityReachable | ReachabilityTransientConnection | ReachabilityConnectionRequired;

} // namespace

TEST(Reachability, ReadsTheFlags) {
    struct {
        unsigned flags;
        bool isReachable;
        const char *status, *description;
    } cases[] = {
        {0, false, "No Connection", "-- -------"},
        {Reachable, true, "WiFi", "-R -------"},
        {Dialled, false, "No Connection", "-R ct-----"},
        {Reachable | 0x30000, true, "WiFi", "-R -----ld"},
        {Reachable | 4 | 8 | 16 | 32, true, "WiFi", "-R c-iCD--"},
    };
    for (auto& [flags, isReachable, status, description] : cases) {
        Network network;
        network.flags = flags;
        auto monitor = make<Reachability>(network.source());
        EXPECT_EQ(monitor->isReachable(), isReachable) << flags;
        EXPECT_EQ(monitor->currentReachabilityString(), status);
        EXPECT_EQ(monitor->description(), description);
        EXPECT_FALSE(monitor->isReachableViaWWAN());
    }
}

TEST(Reachability, TellsTheFirstStateAndThenChangesAlone) {
    Network network;
    auto monitor = make<Reachability>(network.source());
    std::atomic<int> reachable = 0, unreachable = 0, notices = 0;
    std::atomic<bool> lastWasOnMain = false;
    monitor->whenReachable = [&](Reachability&) {
        lastWasOnMain = isMainThread();
        reachable++;
    };
    monitor->whenUnreachable = [&](Reachability&) {
        lastWasOnMain = isMainThread();
        unreachable++;
    };
    auto token = NotificationCenter::shared().observe(nullptr, ReachabilityChangedNotification, monitor.get(),
                                                      [&](Notification&) { notices++; });
    ASSERT_TRUE(monitor->startNotifier());
    ASSERT_TRUE(monitor->startNotifier());
    EXPECT_EQ(network.observers, 1);
    ASSERT_TRUE(spinUntil([&] { return unreachable == 1; }));
    EXPECT_FALSE(lastWasOnMain);

    network.become(0);
    network.become(Reachable);
    network.become(Reachable);
    ASSERT_TRUE(spinUntil([&] { return reachable == 1; }));
    EXPECT_TRUE(lastWasOnMain);
    spinUntil([] { return false; }, 50);
    EXPECT_EQ(unreachable + reachable, 2);
    EXPECT_EQ(notices, 2);

    monitor->stopNotifier();
    EXPECT_EQ(network.observers, 0);
    network.become(0); // news that was on its way
    monitor.reset();
    spinUntil([] { return false; }, 50);
    EXPECT_EQ(unreachable, 1);
}

TEST(Reachability, AsksAgainWhenTheNetworkComesBack) {
    Network network;
    network.flags = Reachable;
    DefaultReachabilityService service(make<Reachability>(network.source()));
    ReachabilityStatus status;
    auto watching =
        service.reachability().on(Queue::main()).subscribe([&](const ReachabilityStatus& now) { status = now; });
    ASSERT_TRUE(spinUntil([&] { return status.isReachable; }));
    EXPECT_TRUE(status.viaWiFi);

    std::atomic<int> attempts = 0;
    const Error lost(UrlErrorDomain, UrlErrorNetworkConnectionLost), refused("other", 1);
    auto request = [&](const Error& error) {
        return ValueStream<int>([&attempts, error](const auto& to) {
            if (++attempts == 1) return to.end(error);
            to.next(100);
            to.end();
        });
    };
    auto heard = [&](const ValueStream<int>& stream, std::string& text) {
        auto again = retryOnBecomesReachable<int>(
            stream, [](const Error& error) { return int(error.code()); }, service);
        return again.on(Queue::main())
            .subscribe([&](int value) { text += std::to_string(value) + " "; },
                       [&](const Error& error) { text += error ? "error" : "end"; });
    };

    std::string text;
    auto token = heard(request(lost), text);
    spinUntil([&] { return attempts > 1; }, 100);
    EXPECT_EQ(text, "-1005 "); // that the network is there is no reason yet
    network.become(0);
    ASSERT_TRUE(spinUntil([&] { return !status.isReachable; }));
    EXPECT_EQ(attempts, 1);
    network.become(Reachable);
    ASSERT_TRUE(spinUntil([&] { return text.ends_with("end"); }));
    EXPECT_EQ(text, "-1005 100 end");

    attempts = 0;
    text.clear();
    token = heard(request(refused), text);
    ASSERT_TRUE(spinUntil([&] { return text.ends_with("end"); }));
    EXPECT_EQ(text, "1 end");
    EXPECT_EQ(attempts, 1);
}
