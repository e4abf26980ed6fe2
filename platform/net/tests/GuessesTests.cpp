#include "platform/net/Guesses.h"

#include <gtest/gtest.h>

using namespace vela;

TEST(Guesses, ManyClientsDoNotMakeOneForgotten) {
    Guesses guesses;
    const QString password = "guess me";
    const auto guess = [&](const QString& network, int times = 1) {
        for (int i = 0; i < times; ++i) guesses.note({network + "::5", network}, password, false);
    };
    const Guesses::Guesser owner{"fd01::1", "fd01"}, guesser{"fd01::5", "fd01"};
    guesses.note(owner, password, true);
    for (int i = 0; i < 3000; ++i) {
        if (i % 500 == 0) guess("fd01", 10);
        guess(QString::number(i));
    }
    EXPECT_EQ(guesses.wait(owner, password), Seconds(0));
    EXPECT_EQ(guesses.wait(guesser, password), Seconds(0)) << "its first turn";
    EXPECT_GT(guesses.wait(guesser, password), Seconds(0)) << "the owner's network is not the owner";
}
