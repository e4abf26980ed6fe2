#include "app/base/shell/events/Troubles.h"

#include "platform/testing/Testing.h"

#include <gmock/gmock.h>

namespace vela {
namespace {

using ::testing::ElementsAre;
using testing::spinUntil;

using Kind = Trouble::Kind;
using Weight = Trouble::Weight;

struct Record : ::testing::Test {
    const Ref<Troubles> troubles = make<Troubles>();
    std::vector<std::string> shown() const {
        std::vector<std::string> texts;
        for (const Trouble& one : troubles->shown()) texts.push_back(one.text.toStdString());
        return texts;
    }
    bool comesToShow(const std::string& text) {
        return spinUntil([&] { return shown() == std::vector{text}; });
    }
};

TEST_F(Record, AStateIsShownOnlyWhenItLasts) {
    int changes = 0;
    const Token token = troubles->shown.observe(troubles.get(), [&](const auto&) { ++changes; });
    for (int blink = 0; blink < 8; ++blink) { // for longer than a second, but never for one
        troubles->tell("disk", {.text = "Silent"});
        spinUntil([] { return false; }, 150);
        troubles->withdraw("disk");
        spinUntil([] { return false; }, 50);
    }
    EXPECT_EQ(changes, 0);

    troubles->tell("disk", {.text = "Silent for 1 s"});
    troubles->tell("disk", {.text = "Silent for 2 s"}); // the same trouble: it does not begin anew
    ASSERT_TRUE(comesToShow("Silent for 2 s"));
    troubles->tell("disk", {.text = "Silent for 3 s"});
    EXPECT_THAT(shown(), ElementsAre("Silent for 3 s"));
    troubles->tell("disk", {.text = "Silent for 3 s"});
    EXPECT_EQ(changes, 2);
    troubles->tell("disk", {});
    EXPECT_THAT(shown(), ElementsAre());
}

TEST_F(Record, WhatCallsForTheUserStaysUntilItIsAcknowledgedOrReplacedByItsLike) {
    troubles->tell("run", {.text = "Lost", .weight = Weight::Error, .kind = Kind::CallsForUser});
    troubles->tell("run", {.text = "Reconnected", .kind = Kind::Event});
    troubles->tell("run", {});
    EXPECT_THAT(shown(), ElementsAre("Lost"));
    troubles->tell("run", {.text = "Lost again", .weight = Weight::Error, .kind = Kind::CallsForUser});
    EXPECT_THAT(shown(), ElementsAre("Lost again"));
    EXPECT_TRUE(troubles->callsForUser());

    troubles->withdraw("run");
    EXPECT_TRUE(troubles->isEmpty());
}

TEST_F(Record, TheGravestComesFirstAndEachTextOnce) {
    const std::tuple<const char*, const char*, Weight> told[] = {{"a", "Slow", Weight::Warning},
                                                                 {"b", "Gone", Weight::Error},
                                                                 {"c", "Later", Weight::Warning},
                                                                 {"d", "Gone", Weight::Error}};
    for (const auto& [subject, text, weight] : told)
        troubles->tell(subject, {.text = text, .weight = weight, .kind = Kind::Event});
    EXPECT_THAT(shown(), ElementsAre("Gone", "Later", "Slow"));
    troubles->withdraw("d");
    EXPECT_EQ(troubles->gravest().subject, "b");
}

} // namespace
} // namespace vela
