#include "platform/testing/Testing.h"
#include "platform/ui/MeantClicks.h"

#include <QLabel>
#include <QMouseEvent>
#include <QPushButton>
#include <QTest>
#include <gtest/gtest.h>

namespace vela {
namespace {

// A question that lies over a list: its answer over a button, and the list's names over nothing.
struct MeantClicks : ::testing::Test {
    // Whether the view gets it.
    static bool hears(const QWidget& view, QEvent::Type type, const QPoint& place = {100, 100}) {
        const bool isPress = type == QEvent::MouseButtonPress || type == QEvent::MouseButtonDblClick;
        QMouseEvent event(type, view.rect().center(), place, type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton,
                          isPress ? Qt::LeftButton : Qt::NoButton, Qt::NoModifier);
        QSpontaneKeyEvent::setSpontaneous(&event);
        return isMeantFor(view, event);
    }
    static bool clicks(const QWidget& view, const QPoint& place = {100, 100}) {
        const bool isHeard = hears(view, QEvent::MouseButtonPress, place);
        EXPECT_EQ(hears(view, QEvent::MouseButtonRelease, place), isHeard);
        return isHeard;
    }

    QWidget question, list;
    QPushButton answer{&question}, live{&list}, stop{&list};
    QLabel first{&list}, second{&list};
};

TEST_F(MeantClicks, TheSecondHalfOfADoubleClickIsForTheControlOfTheFirst) {
    const auto isHeardAfter = [](const QWidget& before, const QWidget& now) {
        EXPECT_TRUE(clicks(before));
        const bool isHeard = hears(now, QEvent::MouseButtonDblClick);
        EXPECT_EQ(hears(now, QEvent::MouseButtonRelease), isHeard);
        return isHeard;
    };
    EXPECT_FALSE(isHeardAfter(answer, live)) << "it has closed the question";
    EXPECT_TRUE(clicks(live)) << "whoever clicks again means it";
    EXPECT_TRUE(isHeardAfter(live, live));
    EXPECT_TRUE(isHeardAfter(first, second)) << "two parts of one list";
    takeDoubleClicksAsOne(live);
    EXPECT_FALSE(isHeardAfter(live, live));
    EXPECT_TRUE(clicks(live));
}

TEST_F(MeantClicks, WhatComesBelowARestingHandIsNotPressedAtOnce) {
    const QPoint trembling(103, 98), beside(160, 100);
    hears(stop, QEvent::MouseMove);
    noteMoves();
    EXPECT_FALSE(clicks(live, trembling));
    EXPECT_TRUE(clicks(live, trembling)) << "whoever presses again has looked";
    noteMoves();
    EXPECT_TRUE(clicks(live)) << "it is still there";
    noteMoves();
    hears(stop, QEvent::MouseMove, beside);
    EXPECT_TRUE(clicks(stop, beside)) << "the hand has gone there";
    noteMoves();
    testing::spinUntil([] { return false; }, 750);
    noteMoves(); // elsewhere
    EXPECT_TRUE(clicks(live, beside)) << "there was time to look";

    hears(answer, QEvent::MouseMove);
    isMeantFor(question, QEvent(QEvent::Hide));
    EXPECT_FALSE(clicks(live)) << "what was asked has settled itself";

    const QLabel tip(nullptr, Qt::ToolTip);
    hears(live, QEvent::MouseMove);
    isMeantFor(tip, QEvent(QEvent::Show));
    EXPECT_TRUE(clicks(stop, trembling)) << "the hand has gone to the next small button";
}

} // namespace
} // namespace vela
