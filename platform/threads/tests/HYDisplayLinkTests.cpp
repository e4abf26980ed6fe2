#include "platform/threads/HYDisplayLink.h"

#include "platform/threads/HostClock.h"
#include "platform/threads/Locks.h"

#include <gtest/gtest.h>
#include <thread>

namespace vela {
namespace {

HYDisplayLink& link() {
    return HYDisplayLink::sharedDisplayLink();
}

void sleepFor(double seconds) {
    std::this_thread::sleep_for(Seconds(seconds));
}

TEST(HYDisplayLink, CallsAtFullAndAtHalfRate) {
    const auto full = make<Object>(), half = make<Object>(), later = make<Object>();
    int replacedCalls = 0, fullCalls = 0, halfCalls = 0, halfCallsAtEnd = 0; // all on the thread of the link
    double begin = 0, end = 0;
    double last[2] = {0, 1}, closest = 1; // calls of the two at half rate
    const auto called = [&](int client) {
        last[client] = hostSeconds();
        closest = std::min(closest, std::abs(last[0] - last[1]));
    };
    Semaphore done;
    link().addClient(full.get(), true, [&] { ++replacedCalls; });
    link().addClient(full.get(), false, [&] {
        if (halfCalls == 0 || ++fullCalls > 30) return;
        end = hostSeconds();
        if (fullCalls == 1) begin = end;
        halfCallsAtEnd = halfCalls;
        if (fullCalls == 30) done.give();
    });
    const int before = replacedCalls;
    link().addClient(half.get(), true, [&] {
        called(0);
        if (last[1] > 1) ++halfCalls; // once both are there
    });
    sleepFor(0.02); // so that it would begin with another refresh
    link().addClient(later.get(), true, [&] { called(1); });
    ASSERT_TRUE(done.takeWithin(Seconds(60)));
    for (const auto& client : {full, half, later}) link().removeClient(client.get());
    EXPECT_GT(end - begin, 0.4); // 60 Hz and not more
    EXPECT_NEAR(halfCallsAtEnd, 15, 1);
    EXPECT_LT(closest, 0.01); // in step: else a refresh lies between them
    EXPECT_EQ(replacedCalls, before);
}

TEST(HYDisplayLink, CallsNobodyWhoHasGone) {
    auto object = make<Object>();
    auto held = std::make_shared<int>(0);
    const std::weak_ptr<int> weak = held;
    link().addClient(object.get(), false, [held = std::move(held)] { ++*held; });
    object.reset();

    // What a call uses may go as soon as the token has gone, also while the call runs.
    for (int i = 0; i < 5; ++i) {
        Semaphore called;
        auto used = std::make_unique<std::atomic<int>>(1);
        auto token = link().addClient(false, [&] {
            called.give();
            sleepFor(0.005);
            ++*used;
        });
        called.take();
        token.reset();
        used.reset();
    }
    EXPECT_TRUE(weak.expired());

    Semaphore done;
    const auto once = make<Object>();
    link().addClient(once.get(), false, [&] {
        link().removeClient(once.get());
        done.give();
    });
    EXPECT_TRUE(done.takeWithin(Seconds(60)));
    EXPECT_FALSE(done.takeWithin(Seconds(0.05)));
}

} // namespace
} // namespace vela
