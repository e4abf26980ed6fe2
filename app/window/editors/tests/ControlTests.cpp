#include "EditorsTest.h"
#include "app/base/uikit/controls/fields/LXJogWheel.h"
#include "app/base/uikit/controls/menus/HYMenu.h"
#include "app/window/editors/controls/HYDatePicker.h"
#include "app/window/editors/controls/HYPlayheadControl.h"
#include "app/window/editors/controls/HYThemeSRRecorderControl.h"
#include "app/window/editors/controls/HYXYControlView.h"

#include <QMenuBar>
#include <QSignalSpy>

using namespace vela;
using namespace vela::testing;

TEST(JogWheel, StepsByDragsAndClicks) {
    const struct {
        QList<QPointF> places;
        Qt::KeyboardModifiers modifiers;
        double value;
    } cases[] = {{{{50, 10}, {65, 10}}, {}, 1.5},
                 {{{50, 10}, {65, 10}}, Qt::ShiftModifier | Qt::ControlModifier, 0.15},
                 {{{5, 10}, {7, 10}}, Qt::ControlModifier, 2},
                 {{{50, 10}, {500, 10}, {490, 10}}, {}, 4}, // back from the limit at once
                 {{{5, 10}}, {}, -0.1},
                 {{{95, 10}}, {}, 0.1},
                 {{{50, 10}}, {}, 0}};
    for (const auto& [places, modifiers, value] : cases) {
        LXJogWheel wheel;
        wheel.resize(100, 24);
        wheel.setFullRotationScale(36);
        wheel.maxValue = 5;
        drag(&wheel, places, modifiers);
        EXPECT_NEAR(wheel.doubleValue(), value, 1e-9);
    }
}

TEST(JogWheel, ResetsByDoubleClickAndCollectsScrolling) {
    LXJogWheel wheel;
    wheel.resize(100, 24);
    wheel.doubleClickValue = 7;
    sendMouse(&wheel, QEvent::MouseButtonDblClick, {50, 12});
    sendMouse(&wheel, QEvent::MouseButtonRelease, {50, 12});
    QSignalSpy turns(&wheel, &LXJogWheel::turned);
    for (const QPoint delta : {QPoint(2, 0), QPoint(3, 1), QPoint(4, 0), QPoint(1, 9)}) {
        QWheelEvent event({50, 12}, {}, delta, {}, {}, {}, Qt::NoScrollPhase, false);
        QApplication::sendEvent(&wheel, &event);
    }
    ASSERT_TRUE(spinUntil([&] { return !turns.isEmpty(); }));
    EXPECT_EQ(wheel.doubleValue(), 16);
    EXPECT_EQ(turns.size(), 1);
}

TEST(JogWheel, StaysWhenAMenuHasHadTheRelease) {
    LXJogWheel wheel;
    wheel.resize(100, 24);
    sendMouse(&wheel, QEvent::MouseButtonPress, {50, 12});
    QMouseEvent hover(QEvent::MouseMove, QPointF(70, 12), wheel.mapToGlobal(QPointF(70, 12)), Qt::NoButton,
                      Qt::NoButton, {});
    QApplication::sendEvent(&wheel, &hover);
    EXPECT_EQ(wheel.doubleValue(), 0);
}

TEST(Playhead, ADragWinsOverPlayback) {
    HYPlayheadControl playhead;
    playhead.resize(101, 16);
    double released = -1;
    playhead.mouseUpHandler = [&](double position) { released = position; };
    sendMouse(&playhead, QEvent::MouseButtonPress, {50.5, 5});
    playhead.setPlayheadPosition(3);
    sendMouse(&playhead, QEvent::MouseButtonRelease, {-30, 5});
    EXPECT_EQ(playhead.playheadRect().x(), 50);
    EXPECT_EQ(released, 0);

    playhead.setDuration(NAN);
    EXPECT_EQ(playhead.playheadRect().x(), 0);
}

TEST(Playhead, IsLetGoWithTheButtonWhoeverHasItsRelease) {
    HYPlayheadControl playhead;
    playhead.show();
    int released = 0;
    playhead.mouseUpHandler = [&](double) { ++released; };
    QMenu menu;
    menu.addAction("Other");
    QTest::mousePress(playhead.windowHandle(), Qt::LeftButton, {}, {50, 5});
    menu.popup({300, 300});
    spinUntil([] { return false; }, 200);
    EXPECT_EQ(released, 0);
    QTest::mouseRelease(menu.windowHandle(), Qt::LeftButton, {}, {-200, -200});
    EXPECT_TRUE(spinUntil([&] { return released > 0; }));
    EXPECT_FALSE(playhead.playheadIsBeingDragged());
    EXPECT_EQ(released, 1);
}

TEST(XYControl, TellsOffsetsBeyondADeadZoneAndClicksFromTheCentre) {
    HYXYControlView pad;
    pad.resize(200, 100);
    QList<QPointF> dragged, clicked;
    pad.mouseDraggedBlock = [&](QPointF offset) { dragged.append(offset); };
    pad.mouseClickedBlock = [&](QPointF place) { clicked.append(place); };
    drag(&pad, {{50, 50}, {52, 47}, {63, 58}});
    drag(&pad, {{0, 0}});
    EXPECT_EQ(dragged, (QList<QPointF>{{0, 0}, {0.1, -0.1}}));
    EXPECT_EQ(clicked, (QList<QPointF>{{-1, 1}}));

    int stops = 0;
    pad.mouseUpBlock = [&] { ++stops; };
    pad.show();
    sendMouse(&pad, QEvent::MouseButtonPress, {50, 50});
    sendMouse(&pad, QEvent::MouseMove, {90, 50});
    pad.hide();
    EXPECT_EQ(stops, 1);
}

TEST(Recorder, KeepsKeysFromMenusAndLayersUntilItEnds) {
    QWidget window;
    auto* menu = new Menu("File", &window);
    menu->addItem("Save", "saveDocument:", QKeySequence("Ctrl+S"));
    (new QMenuBar(&window))->addMenu(menu);
    auto* recorder = new HYThemeSRRecorderControl(&window);
    window.show();

    drag(recorder, {{5, 5}});
    EXPECT_FALSE(HYMenu::eventTriggersEnabled());
    QTest::keyClick(recorder, Qt::Key_S, Qt::ControlModifier);
    EXPECT_TRUE(recorder->refusal().contains("Save"));
    const int place = 39, typed = 0x42B; // on a Russian keyboard, where menus take that key as well
    QKeyEvent russian(QEvent::KeyPress, typed, Qt::ControlModifier, place, 0, 0);
    QApplication::sendEvent(recorder, &russian);
    EXPECT_TRUE(recorder->refusal().contains("Save"));
    EXPECT_EQ(recorder->keyCode(), -1);
    QTest::keyClick(recorder, Qt::Key_F5, Qt::ControlModifier);
    EXPECT_EQ(std::pair(recorder->keyCode(), recorder->modifiers()), std::pair(96ll, 0x100000ull));

    const std::function<void()> waysOut[] = {[&] { QTest::keyClick(recorder, Qt::Key_Escape); },
                                             [&] {
                                                 drag(&window, {{1, 1}});
                                             },
                                             [&] { recorder->hide(); }, [&] { delete recorder; }};
    for (const auto& giveUp : waysOut) {
        EXPECT_EQ(recorder->keyCode(), 96);
        recorder->beginRecording();
        giveUp();
        EXPECT_TRUE(HYMenu::eventTriggersEnabled());
    }
}

TEST(DatePicker, HoldsSecondsBelowADay) {
    HYDatePicker picker;
    EXPECT_FALSE(picker.isHighlighted());
    for (const auto& [given, held] : {std::pair(90.0, 90.0), {1e12, 86399}, {-5, 0}}) {
        picker.setSeconds(given);
        EXPECT_EQ(picker.seconds(), held);
    }
    EXPECT_TRUE(picker.isHighlighted());
}

TEST(DatePicker, WhatIsTypedCountsOnceItIsFinished) {
    const struct {
        int key;
        double seconds;
    } cases[] = {{Qt::Key_Return, 5 * 3600}, {Qt::Key_Up, 5 * 3600 + 60}, {Qt::Key_Escape, 3600}};
    for (const auto& [key, seconds] : cases) {
        HYDatePicker picker;
        picker.setSeconds(3600);
        picker.setSelectedSection(QDateTimeEdit::HourSection);
        QTest::keyClick(&picker, Qt::Key_5);
        EXPECT_EQ(picker.seconds(), 3600);
        QTest::keyClick(&picker, Qt::Key(key));
        picker.interpretText(); // as when it is left
        EXPECT_EQ(picker.seconds(), seconds) << key;
    }
}
