#include "app/core/show/Reach.h"
#include "app/core/show/Show.h"
#include "platform/data/UserDefaults.h"
#include "platform/testing/Testing.h"

#include <gtest/gtest.h>

namespace vela {
namespace {

using testing::spinUntil;

TEST(Reach, IsHeldBackOnceReadUntilTheUserAllowsIt) {
    const auto mine = make<Show>(), strangers = make<Show>();
    const Reach typed{"Open the page", "http://localhost:1/typed"}, brought{"Open the page", "file:///etc/passwd"},
        samePlace{"Stream to", brought.target}, none{"Open the page", ""};
    EXPECT_FALSE(typed.isHeldBack()) << "nobody has read it from a show";
    typed.wasStored();
    typed.wasRead(mine);
    EXPECT_FALSE(typed.isHeldBack());

    for (const Reach& each : {brought, samePlace, none}) each.wasRead(strangers);
    EXPECT_TRUE(brought.isHeldBack());
    EXPECT_EQ(Reach::heldBackIn(*strangers), (QList{brought, samePlace}));
    EXPECT_TRUE(Reach::heldBackIn(*mine).isEmpty());
    brought.wasStored(); // saving a stranger's show allows nothing
    brought.wasRead(mine);
    EXPECT_EQ(Reach::heldBackIn(*mine), QList{brought});

    QList<Reach> told;
    const Token token = Reach::observe(mine.get(), [&](const QList<Reach>& allowed) { told = allowed; });
    Reach::allow({typed, brought});
    EXPECT_TRUE(spinUntil([&] { return told == QList{brought}; }, 10000));
    brought.wasRead(strangers);
    EXPECT_FALSE(brought.isHeldBack());
    EXPECT_TRUE(samePlace.isHeldBack()) << "for another purpose it is asked about anew";

    UserDefaults::standard().setValue(ShowsMayReachEverything, true);
    EXPECT_FALSE(samePlace.isHeldBack());
    EXPECT_TRUE(Reach::heldBackIn(*strangers).isEmpty());
    UserDefaults::standard().remove(ShowsMayReachEverything);
    EXPECT_TRUE(samePlace.isHeldBack());
}

TEST(Reach, IsAllowedByEnteringItInAnotherShow) {
    const auto mine = make<Show>(), strangers = make<Show>();
    const Reach server{"Stream to", "stranger.example"};
    server.wasRead(strangers);
    server.wasStored(strangers);
    EXPECT_TRUE(server.isHeldBack(strangers));
    EXPECT_TRUE(server.isHeldBack(nullptr)) << "where nobody knows the show";
    EXPECT_FALSE(server.isHeldBack(mine));
    EXPECT_TRUE(server.isHeldBack(strangers)) << "a question allows nothing";
    server.wasStored(mine);
    EXPECT_FALSE(server.isHeldBack(strangers)) << "the user's word counts for the machine";
}

} // namespace
} // namespace vela
