#include "platform/object/UndoManager.h"

#include "platform/object/ChangesByHand.h"
#include "platform/object/NotificationCenter.h"
#include "platform/object/Property.h"
#include "platform/object/UndoTurnHold.h"
#include "platform/testing/Testing.h"

#include <QCoreApplication>
#include <gtest/gtest.h>
#include <thread>

namespace vela {
namespace {

struct Layer : Object {
    Property<double> opacity{this, "opacity", 1.0};
    Property<QString> name{this, "name", "Layer"};
    ListProperty<int> marks{this, "marks"};
    Property<Ref<Layer>> mask{this, "mask"};
};

struct UndoManagerTest : ::testing::Test {
    Ref<UndoManager> undo = make<UndoManager>();
    Ref<Layer> layer = make<Layer>();

    void nextTurn() {
        bool turned = false;
        QMetaObject::invokeMethod(
            qApp, [&] { turned = true; }, Qt::QueuedConnection);
        testing::spinUntil([&] { return turned; });
    }
    void set(const QString& key, const QVariant& value) {
        undo->registerUndoOfValue(layer, key, layer->valueForKeyPath(key));
        layer->setValueForKeyPath(key, value);
    }
};

TEST_F(UndoManagerTest, WritesOldValuesBackByNameAndNewOnesAgain) {
    set("opacity", 0.5);
    set("opacity", 0.25);
    undo->setActionName("Fade");
    nextTurn();
    layer->mask = make<Layer>();
    set("name", "Title");
    set("marks", QVariantList{1, 2});
    set("mask.opacity", 0.75);
    nextTurn();
    EXPECT_EQ(undo->undoMenuItemTitle(), "Undo");
    for (int round = 0; round < 3; ++round) {
        undo->undo();
        EXPECT_EQ(layer->name(), "Layer");
        EXPECT_TRUE(layer->marks.isEmpty());
        EXPECT_EQ(layer->mask->opacity(), 1.0);
        EXPECT_EQ(layer->opacity(), 0.25);
        EXPECT_EQ(undo->undoMenuItemTitle(), "Undo Fade");
        undo->undo();
        EXPECT_EQ(layer->opacity(), 1.0);
        EXPECT_FALSE(undo->canUndo());
        EXPECT_EQ(undo->redoMenuItemTitle(), "Redo Fade");
        undo->redo();
        EXPECT_EQ(layer->opacity(), 0.25);
        undo->redo();
        EXPECT_EQ(layer->name(), "Title");
        EXPECT_EQ(layer->marks(), (QList<int>{1, 2}));
        EXPECT_EQ(layer->mask->opacity(), 0.75);
        EXPECT_FALSE(undo->canRedo());
    }
    undo->undo();
    set("name", "Other");
    EXPECT_FALSE(undo->canRedo());
}

TEST_F(UndoManagerTest, ObserversThatRegisterEachChangeMakeTheWayBack) {
    auto token = layer->observe("opacity", Old, [&](const Change& change) {
        undo->registerUndoOfValue(layer, "opacity", change.oldValue);
        undo->setActionName("Fade");
    });
    layer->opacity = 0.5;
    for (int round = 0; round < 3; ++round) {
        undo->undo();
        EXPECT_EQ(layer->opacity(), 1.0);
        EXPECT_FALSE(undo->canUndo());
        undo->redo();
        EXPECT_EQ(layer->opacity(), 0.5);
        EXPECT_FALSE(undo->canRedo());
    }
}

TEST_F(UndoManagerTest, WhatOthersChangeIsNoStepButOvertakesThoseThatDidTheSame) {
    QStringList passedOver;
    const auto token = NotificationCenter::shared().observe(
        undo.get(), UndoManagerDidPassOverNotification, undo.get(),
        [&](Notification& step) { passedOver.append(step.userInfo[UndoManagerStepNameKey].toString()); });
    const auto step = [&](const QString& key, const QVariant& value, const QString& name) {
        set(key, value);
        undo->setActionName(name);
        nextTurn();
    };
    step("opacity", 0.5, "Fade");
    step("name", "Title", "Rename");
    step("name", "Names", "Rename");
    undo->undo();
    set("marks", QVariantList{1}); // a step that is still open
    {
        const ChangesFromElsewhere remote;
        for (int i = 0; i < 100; ++i) set("opacity", 0.01 * i);
        undo->setActionName("Not heard");
    }
    nextTurn();
    undo->undo();
    EXPECT_TRUE(layer->marks.isEmpty());
    undo->undo();
    EXPECT_EQ(layer->name(), "Layer");
    EXPECT_TRUE(undo->canRedo());
    EXPECT_EQ(undo->undoMenuItemTitle(), "Undo Fade");
    undo->undo();
    EXPECT_EQ(passedOver, QStringList{"Fade"});
    EXPECT_EQ(layer->opacity(), 0.99);
    EXPECT_FALSE(undo->canUndo());
}

TEST_F(UndoManagerTest, WhatIsChangedByHandWhileOthersAreHeardIsAStep) {
    set("name", "Title");
    nextTurn();
    {
        const ChangesFromElsewhere remote;
        {
            const ChangesByHand own;
            EXPECT_FALSE(ChangesFromElsewhere::areHere());
            set("name", "Names");
        }
        set("opacity", 0.5);
    }
    nextTurn();
    undo->undo();
    EXPECT_EQ(layer->name(), "Title");
    EXPECT_EQ(layer->opacity(), 0.5);
    undo->undo();
    EXPECT_EQ(layer->name(), "Layer");
    EXPECT_FALSE(undo->canUndo());
}

TEST_F(UndoManagerTest, WhatOthersDeleteCanBeBroughtBackAndPushesNothingOut) {
    undo->setLevelsOfUndo(2);
    set("name", "Title");
    nextTurn();
    set("opacity", 0.5); // in a step that is open while others delete
    for (int mark = 0; mark < 3; ++mark) {
        const ChangesFromElsewhere remote;
        const ChangesFromElsewhere deletion(undo);
        set("marks", QVariantList{mark});
        undo->setActionName("Delete");
    }
    nextTurn();
    undo->undo();
    EXPECT_EQ(layer->opacity(), 1.0);
    EXPECT_EQ(undo->undoActionName(), "Delete (Remote)");
    undo->undo();
    EXPECT_EQ(layer->marks(), QList<int>{1});
    undo->redo();
    EXPECT_EQ(layer->marks(), QList<int>{2});
    undo->undo();
    undo->undo();
    EXPECT_EQ(layer->marks(), QList<int>{0});
    undo->undo();
    EXPECT_EQ(layer->name(), "Layer");
    EXPECT_FALSE(undo->canUndo());
}

TEST_F(UndoManagerTest, PassesOverStepsThatChangeWhatIsProtected) {
    const auto format = make<Layer>();
    set("opacity", 0.5);
    nextTurn();
    undo->registerUndoOfValue(format, "name", "Wide");
    format->name = "Upright";
    undo->setActionName("Turn");
    undo->protect({format});
    EXPECT_EQ(undo->undoActionName(), "") << "in the same turn";
    nextTurn();
    undo->undo();
    EXPECT_EQ(layer->opacity(), 1.0);
    EXPECT_EQ(format->name(), "Upright");
    EXPECT_FALSE(undo->canUndo());
    undo->redo();
    EXPECT_EQ(layer->opacity(), 0.5);

    undo->protect({});
    while (undo->canUndo()) undo->undo();
    EXPECT_EQ(format->name(), "Wide");
    EXPECT_EQ(layer->opacity(), 1.0);
    undo->protect({format});
    undo->redo();
    EXPECT_FALSE(undo->canRedo());
    EXPECT_EQ(format->name(), "Wide");
    EXPECT_EQ(layer->opacity(), 0.5);

    nextTurn();
    undo->registerUndoOfValue(format, "name", "Wide");
    format->name = "Square";
    nextTurn();
    undo->protect({layer, format});
    undo->undo();
    EXPECT_EQ(format->name(), "Wide") << "what is changed meanwhile can be taken back";
    EXPECT_FALSE(undo->canUndo());

    undo->protect({});
    set("name", "Title"); // with the format, in one step
    undo->registerUndoOfValue(format, "name", "Wide");
    format->name = "Upright";
    nextTurn();
    undo->protect({format});
    undo->undo();
    EXPECT_EQ(layer->name(), "Layer");
    EXPECT_EQ(format->name(), "Upright");
}

TEST_F(UndoManagerTest, WhatSomebodyElseDeletesIsProtectedLikeWhatIsChangedHere) {
    const auto deleteFromElsewhere = [&] {
        const ChangesFromElsewhere phone(undo);
        undo->registerUndoOfValue(layer, "name", "Title");
    };
    deleteFromElsewhere();
    undo->protect({layer});
    EXPECT_FALSE(undo->canUndo());
    deleteFromElsewhere();
    undo->undo();
    EXPECT_EQ(layer->name(), "Title") << "what is deleted meanwhile can be brought back";
    EXPECT_FALSE(undo->canUndo());
}

TEST_F(UndoManagerTest, AGroupOpenedByHandOutlivesTurnsAndHoldsUndoBack) {
    undo->beginUndoGrouping();
    set("opacity", 0.5);
    nextTurn();
    undo->undo();
    EXPECT_EQ(layer->opacity(), 0.5);
    set("name", "Title");
    undo->endUndoGrouping();
    undo->endUndoGrouping(); // one too many
    EXPECT_EQ(undo->groupingLevel(), 0);
    undo->beginUndoGrouping(); // empty groups leave no step
    undo->endUndoGrouping();
    nextTurn();
    undo->undo();
    EXPECT_EQ(layer->opacity(), 1.0);
    EXPECT_EQ(layer->name(), "Layer");
    EXPECT_FALSE(undo->canUndo());
}

TEST_F(UndoManagerTest, ADragIsOneStep) {
    std::optional<UndoTurnHold> drag(std::in_place);
    for (const double opacity : {0.8, 0.6, 0.4}) {
        set("opacity", opacity);
        nextTurn();
    }
    drag.reset();
    set("name", "Title"); // in the turn of the release, but behind it
    nextTurn();
    undo->undo();
    EXPECT_EQ(layer->name(), "Layer");
    EXPECT_EQ(layer->opacity(), 0.4);
    undo->undo();
    EXPECT_EQ(layer->opacity(), 1.0);
    EXPECT_FALSE(undo->canUndo());
}

TEST_F(UndoManagerTest, AModalDialogDoesNotEndTheTurn) {
    QEventLoop program;
    QMetaObject::invokeMethod(
        qApp,
        [&] {
            set("opacity", 0.5);
            QEventLoop dialog;
            QMetaObject::invokeMethod(&dialog, &QEventLoop::quit, Qt::QueuedConnection);
            dialog.exec();
            set("name", "Title");
            program.quit();
        },
        Qt::QueuedConnection);
    program.exec();
    nextTurn();
    undo->undo();
    EXPECT_EQ(layer->opacity(), 1.0);
    EXPECT_FALSE(undo->canUndo());
}

TEST_F(UndoManagerTest, ForgetsTargetsThatAreGoneAndStepsBeyondTheLevels) {
    undo->setGroupsByEvent(false); // each registration is a step
    undo->setLevelsOfUndo(3);
    auto other = make<Layer>();
    int calls = 0;
    for (int i = 0; i < 5; ++i) undo->registerUndo(layer, [&](Layer&) { ++calls; });
    undo->registerUndo(other, [&](Layer&) { calls += 100; });
    other.reset();
    undo->undo();
    undo->undo();
    undo->undo();
    EXPECT_EQ(calls, 2);
    undo->registerUndo(layer, [&](Layer&) { ++calls; });
    undo->disableUndoRegistration();
    undo->registerUndo(layer, [&](Layer&) { ++calls; });
    undo->enableUndoRegistration();
    undo->removeAllActions(layer.get());
    EXPECT_FALSE(undo->canUndo());
}

TEST_F(UndoManagerTest, AnActionThatThrowsLeavesTheManagerSound) {
    undo->registerUndo(layer, [&](Layer& target) { target.opacity = 0.75; });
    undo->registerUndo(layer, [](Layer&) { throw std::runtime_error("gone"); });
    EXPECT_THROW(undo->undo(), std::runtime_error);
    EXPECT_EQ(layer->opacity(), 0.75);
    EXPECT_FALSE(undo->isUndoing());
    EXPECT_EQ(undo->groupingLevel(), 0);
}

TEST_F(UndoManagerTest, ThreadsRegisterWhileTheMainOneUndoes) {
    undo->setLevelsOfUndo(20);
    int closed = 0;
    auto token = NotificationCenter::shared().observe(undo.get(), UndoManagerDidCloseUndoGroupNotification, undo.get(),
                                                      [&](Notification&) { ++closed; });
    auto work = [&] {
        for (int i = 0; i < 500; ++i) set("opacity", i);
    };
    std::thread one(work), two(work);
    for (int i = 0; i < 300; ++i) i % 2 ? undo->undo() : undo->redo();
    one.join();
    two.join();
    while (undo->canUndo()) undo->undo();
    EXPECT_GT(closed, 0);
}

} // namespace
} // namespace vela
