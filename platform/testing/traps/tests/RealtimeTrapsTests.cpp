#include "platform/testing/traps/RealtimeTraps.h"

#include "platform/threads/Log.h"
#include "platform/threads/Realtime.h"

#include <functional>
#include <gtest/gtest.h>
#include <mutex>
#include <thread>

using namespace vela;
using vela::testing::RealtimeTraps;

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

TEST(RealtimeTraps, SeesWhatRealtimeThreadsMustNotDo) {
    std::mutex mutex;
    std::string text;
    struct {
        const char* what;
        std::function<void()> act;
        int allocations, locks;
    } cases[] = {
        {"nothing", [] {}, 0, 0},
        {"allocating", [&] { text = std::string(1000, 'x'); }, 1, 0},
        {"freeing", [&] { std::string().swap(text); }, 1, 0},
        {"locking", [&] { std::lock_guard lock(mutex); }, 0, 1},
        {"sleeping", [] { std::this_thread::sleep_for(std::chrono::microseconds(1)); }, 0, 1},
    };
    for (auto& [what, act, allocations, locks] : cases) {
        RealtimeTraps traps;
        std::thread([&act = act] {
            RealtimeScope scope;
            act();
        }).join();
        EXPECT_EQ(traps.allocations(), allocations) << what << '\n' << traps.first();
        EXPECT_EQ(traps.locks(), locks) << what << '\n' << traps.first();
        EXPECT_EQ(traps.first().empty(), allocations + locks == 0) << what;
    }
}

TEST(RealtimeTraps, LeavesOtherThreadsAlone) {
    RealtimeTraps traps;
    std::thread([] { std::string text(1000, 'x'); }).join();
    EXPECT_EQ(traps.total(), 0) << traps.first();
}

#endif

TEST(RealtimeTraps, SeesMessages) {
    RealtimeTraps traps;
    logMessage("allowed here");
    EXPECT_EQ(traps.logs(), 0);
    RealtimeScope scope;
    logMessage("not allowed here");
    EXPECT_EQ(traps.logs(), 1);
}
