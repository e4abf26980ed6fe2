#include "platform/threads/TimedQuestions.h"

#include <gtest/gtest.h>
#include <thread>

namespace vela {
namespace {

TEST(TimedQuestions, NobodyWaitsForOneThatHangs) {
    const TimedQuestions disk(QStringLiteral("disk"));
    EXPECT_EQ(disk.ask([] { return 1; }, Seconds(60)), 1);

    const auto comesBack = std::make_shared<std::promise<void>>();
    EXPECT_EQ(disk.ask([comesBack] { return comesBack->get_future().wait(), 2; }, Seconds(0.01)), std::nullopt);
    EXPECT_EQ(disk.ask([] { return 3; }, Seconds(3600)), std::nullopt);

    comesBack->set_value();
    std::optional<int> answer;
    while (!(answer = disk.ask([] { return 4; }, Seconds(60)))) std::this_thread::yield();
    EXPECT_EQ(answer, 4);
}

} // namespace
} // namespace vela
