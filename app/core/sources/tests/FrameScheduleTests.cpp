#include "app/core/sources/base/FrameSchedule.h"

#include <gtest/gtest.h>
#include <map>
#include <random>
#include <thread>

using namespace vela;

namespace {

VideoFrameRef numbered(int number, double stamp) {
    const auto frame = std::make_shared<NMCoreImageFrame>(Image());
    frame->setPresentationTimestamp(MediaTime::fromSeconds(stamp, 1'000'000));
    frame->setDuration(MediaTime(number, 1));
    return frame;
}

int numberOf(const VideoFrameRef& frame) {
    return frame ? int(frame->duration().value) : 0;
}

// A live source and a renderer for a minute, of which the first ten seconds don't count.
struct Pace {
    const char* name;
    double sourceRate, renderRate;
    double jitter, trembling; // ms, either way, of arrivals and of time stamps
    double stall, stallEvery; // ms, s
    int missing, uneven;      // how many pictures at most are never shown, or not for as long as the others
    double delay;             // ms from arrival to request, at most

    void run(double phase) const {
        SCOPED_TRACE(::testing::Message() << name << ", phase " << phase);
        FrameSchedule schedule;
        std::mt19937 random(7);
        const auto about = [&](double spread) {
            return std::uniform_real_distribution(-spread, spread)(random) / 1000;
        };
        std::vector<double> arrivals;
        const auto nextArrival = [&] {
            const double time = 10 + double(arrivals.size()) / sourceRate + phase + about(jitter);
            const double hold = stall > 0 ? std::max(0.0, stall / 1000 - std::fmod(time, stallEvery)) : 0;
            return std::max(time + hold, arrivals.empty() ? 0 : arrivals.back());
        };
        std::map<int, int> shown; // for how many requests
        double longest = 0, next = nextArrival();
        for (int request = 0; request < 60 * renderRate; ++request) {
            const double now = 10 + request / renderRate;
            for (; next <= now; next = nextArrival()) {
                const double stamp = 7000 + double(arrivals.size()) / sourceRate + about(trembling);
                arrivals.push_back(next);
                schedule.add(numbered(int(arrivals.size()), stamp), schedule.drawTicket(), true, next);
            }
            const int number = numberOf(schedule.frameForTime(request / renderRate, now));
            if (request < 10 * renderRate) continue;
            ASSERT_GE(number, shown.empty() ? 1 : shown.rbegin()->first);
            if (++shown[number] == 1) longest = std::max(longest, now - arrivals[number - 1]);
        }
        shown.erase(shown.begin());
        shown.erase(std::prev(shown.end()));
        EXPECT_LE(shown.rbegin()->first - shown.begin()->first + 1 - int(shown.size()), missing);
        const auto usual = int(std::lround(renderRate / sourceRate));
        EXPECT_LE(std::ranges::count_if(shown, [&](const auto& each) { return each.second != usual; }), uneven);
        EXPECT_LE(longest * 1000, delay);
    }
};

} // namespace

TEST(FrameSchedule, ShowsAllPicturesOfALiveSourceOneByOne) {
    constexpr double ntsc = 1000 / 1001.0;
    const Pace paces[] = {{"60 into 60", 60, 60, 0, 0, 0, 0, 0, 0, 30},
                          {"60 into 60, now early and now late", 60, 60, 8, 0, 0, 0, 0, 0, 45},
                          {"60 into 60, with a camera's stamps", 60, 60, 2, 3, 0, 0, 0, 0, 40},
                          {"60 into 60, a stall", 60, 60, 0, 0, 50, 45, 3, 4, 70},
                          {"60 into 60, short stalls", 60, 60, 1, 0, 30, 8.5, 0, 0, 70},
                          {"59.94 into 60", 60 * ntsc, 60, 3, 0, 0, 0, 0, 4, 45},
                          {"60 into 59.94", 60, 60 * ntsc, 3, 0, 0, 0, 4, 1, 45},
                          {"30 into 60", 30, 60, 6, 3, 0, 0, 0, 0, 45},
                          {"30 into 30", 30, 30, 3, 3, 0, 0, 0, 0, 60}};
    for (const Pace& pace : paces)
        for (int part = 0; part < 8; ++part) pace.run(part / 8.0 / pace.renderRate);
}

TEST(FrameSchedule, GoesByTheStampsForWhoHasTheirClock) {
    FrameSchedule schedule;
    for (int i = 0; i < 4; ++i) schedule.add(numbered(i, 50 + i * 0.04), schedule.drawTicket(), true, 50 + i * 0.04);
    for (const auto& [time, number] : {std::pair{50.03, 0}, {50.04, 1}, {50.09, 2}, {50.5, 3}, {50.15, 3}})
        EXPECT_EQ(numberOf(schedule.frameForTime(time, 50.13)), number) << time;
}

TEST(FrameSchedule, EachClockSeesAllPictures) {
    FrameSchedule schedule;
    for (int i = 1; i < 200; ++i) {
        const double now = 10 + i / 60.0;
        schedule.add(numbered(i, 7000 + i / 60.0), schedule.drawTicket(), true, now - 0.005);
        const int first = numberOf(schedule.frameForTime(now, now)),
                  other = numberOf(schedule.frameForTime(i / 60.0, now));
        if (i < 10) continue;
        EXPECT_EQ(first, other) << i;
        EXPECT_GE(first, i - 4);
    }
}

TEST(FrameSchedule, ClocksThatBeganSoonAfterEachOtherAreTwo) {
    for (const double apart : {0.1, 0.5, 0.9}) {
        FrameSchedule schedule;
        int shown = 0;
        for (int i = 60; i < 400; ++i) {
            const double now = 10 + i / 60.0, time = i / 60.0;
            schedule.add(numbered(i, 7000 + time), schedule.drawTicket(), true, now - 0.005);
            if (i < 200) schedule.frameForTime(time + apart, now);
            const int number = numberOf(schedule.frameForTime(time, now));
            if (i > 70) {
                EXPECT_EQ(number, shown + 1) << apart << ' ' << i;
            }
            shown = number;
        }
    }
}

TEST(FrameSchedule, GoesOnWhenStampsLeapOrStandStill) {
    FrameSchedule schedule;
    for (int i = 1; i < 700; ++i) {
        const double now = 10 + i / 60.0, stamp = i < 200   ? 7000 + i / 60.0
                                                  : i < 400 ? 0
                                                  : i < 500 ? 3 + i / 60.0
                                                  : i < 600 ? 3.5 + i / 60.0
                                                            : 3.5 + i / 2 / 30.0; // each is there twice
        schedule.add(numbered(i, stamp), schedule.drawTicket(), true, now - 0.005);
        EXPECT_GE(numberOf(schedule.frameForTime(i / 60.0, now)), i - 5) << i;
    }
}

TEST(FrameSchedule, IsAskedWhileFramesComeAndItIsEmptied) { // for the thread sanitizer
    FrameSchedule schedule;
    schedule.add(numbered(1, 0), schedule.drawTicket(), true);
    std::atomic<bool> hasEnded = false;
    std::vector<std::thread> threads;
    const auto repeat = [&](std::function<void(int)> step) {
        threads.emplace_back([&hasEnded, step] {
            for (int i = 0; !hasEnded; ++i) step(i);
        });
    };
    for (const double clock : {0.0, 100.0})
        repeat([&schedule, clock](int) { EXPECT_TRUE(schedule.frameForTime(hostSeconds() - clock)); });
    for (int camera = 0; camera < 2; ++camera)
        repeat([&schedule](int i) {
            const uint64_t ticket = schedule.drawTicket();
            schedule.add(numbered(i, hostSeconds()), ticket, i % 100 != 0);
        });
    repeat([&schedule](int i) {
        EXPECT_TRUE(schedule.latest());
        if (i % 1000 == 0) schedule.reset();
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    hasEnded = true;
    for (std::thread& each : threads) each.join();
}
