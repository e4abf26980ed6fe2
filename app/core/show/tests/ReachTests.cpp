#include "app/core/show/Reach.h"
#include "app/core/show/Show.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/UndoManager.h"
#include "platform/testing/Testing.h"

#include <QCryptographicHash>
#include <gtest/gtest.h>

namespace vela {
namespace {

using testing::spinUntil;

bool isGranted(const Ref<Show>& show, const QList<Reach>& reaches) {
    return Reach::grant(show, reaches, 1).has_value();
}

TEST(Reach, IsHeldBackOnceReadUntilTheUserAllowsIt) {
    const auto mine = make<Show>(), strangers = make<Show>();
    const Reach typed{"Open the page", "http://localhost:1/typed"}, brought{"Open the page", "file:///etc/passwd"},
        samePlace{"Stream to", brought.target}, none{"Open the page", ""};
    typed.wasEntered(mine);
    typed.wasStored(mine);
    typed.wasRead(strangers);
    EXPECT_FALSE(typed.isHeldBack(strangers));

    for (const Reach& each : {brought, samePlace, none}) each.wasRead(strangers);
    EXPECT_TRUE(brought.isHeldBack());
    EXPECT_EQ(Reach::heldBackIn(*strangers), (QList{brought, samePlace}));
    EXPECT_TRUE(Reach::heldBackIn(*mine).isEmpty());
    brought.wasEntered(strangers); // somebody has touched the source that has it
    brought.wasStored(strangers);  // saving a stranger's show allows nothing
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
    EXPECT_TRUE(server.isHeldBack(strangers));
    EXPECT_TRUE(server.isHeldBack(nullptr)) << "where nobody knows the show";
    server.wasEntered(mine);
    EXPECT_FALSE(server.isHeldBack(mine));
    EXPECT_TRUE(server.isHeldBack(strangers));
    server.wasStored(mine);
    EXPECT_FALSE(server.isHeldBack(strangers)) << "the user's word counts for the machine";
}

TEST(Reach, WaitsWhenNobodyHasEnteredIt) {
    const auto show = make<Show>();
    const Reach forgotten{"Call from a layer", "http://192.0.2.1/forgotten"}, none{"Stream to", ""};
    EXPECT_FALSE(isGranted(show, {forgotten}));
    EXPECT_EQ(Reach::heldBackIn(*show), QList{forgotten}) << "the user is asked";
    EXPECT_FALSE(isGranted(show, {Reach::harmless(), forgotten}));
    EXPECT_FALSE(isGranted(show, {none}));
    EXPECT_FALSE(isGranted(show, {}));
    EXPECT_TRUE(isGranted(show, {Reach::harmless()}));
    QList<Reach> told;
    const Token token = Reach::observe(show.get(), [&](const QList<Reach>& allowed) { told = allowed; });
    forgotten.wasEntered(show); // whoever reaches out may hear of an edit first
    EXPECT_TRUE(isGranted(show, {forgotten}));
    EXPECT_EQ(told, QList{forgotten});
    EXPECT_TRUE(Reach::heldBackIn(*show).isEmpty());
}

// It works in the show that is open, and no other one has it for granted.
TEST(Reach, IsRememberedOfTheNetworkOnlyWithThePassword) {
    for (const bool hadPassword : {false, true}) {
        const auto show = make<Show>(), next = make<Show>();
        const Reach sent{"Stream to", hadPassword ? "known.example" : "unknown.example"};
        {
            const ChangesFromElsewhere script;
            const EnteredByRemote entered(hadPassword);
            sent.wasEntered(show);
        }
        sent.wasStored(show);
        sent.wasRead(show); // a copy of what has it
        EXPECT_FALSE(sent.isHeldBack(show));
        sent.wasRead(next);
        EXPECT_EQ(sent.isHeldBack(next), !hadPassword);
    }
}

TEST(Reach, IsStillRememberedAfterManyOfAnotherKind) {
    const Reach server{"Stream to", "own.example"};
    QList<Reach> pictures;
    for (int i = 0; i <= 2000; i++) pictures.append({"Load a picture", QStringLiteral("http://a.test/%1.png").arg(i)});
    Reach::allow({server});
    Reach::allow(pictures);
    const auto next = make<Show>();
    for (const Reach& each : {server, pictures.first(), pictures.last()}) each.wasRead(next);
    EXPECT_EQ(Reach::heldBackIn(*next), QList{pictures.first()});
}

TEST(Reach, IsStillRememberedFromAnEarlierVersion) {
    auto& defaults = UserDefaults::standard();
    const Reach server{"Stream to", "earlier.example"}, folder{"Write recordings into", "/earlier"};
    const QVariant before = defaults.value("HYRememberedReaches");
    const QByteArray digest = QCryptographicHash::hash("Stream to\nearlier.example", QCryptographicHash::Sha256);
    defaults.setValue("HYRememberedReaches", QVariantList{QString::fromLatin1(digest.toBase64())});
    Reach::allow({folder});
    const auto next = make<Show>();
    for (const Reach& each : {server, folder}) each.wasRead(next);
    EXPECT_TRUE(Reach::heldBackIn(*next).isEmpty());
    defaults.setValue("HYRememberedReaches", before);
}

} // namespace
} // namespace vela
