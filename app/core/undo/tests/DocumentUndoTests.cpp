#include "app/core/undo/DocumentUndo.h"
#include "app/core/undo/EditUndo.h"
#include "platform/testing/Testing.h"
#include "platform/threads/Queue.h"

#include <gtest/gtest.h>
#include <thread>

namespace vela {
namespace {

struct Layer : Object {
    Property<double> opacity{this, "opacity", 1.0}, scale{this, "scale", 1.0};
};

struct DocumentUndoTest : ::testing::Test {
    Ref<DocumentUndo> undo = make<DocumentUndo>();
    Ref<Layer> layer = make<Layer>();

    // As registration sites do it.
    void set(const QString& key, double value) {
        if (auto manager = undo->undoManager()) manager->registerUndoOfValue(layer, key, layer->valueForKey(key));
        layer->setValueForKey(key, value);
    }
    static void onThread(const std::function<void()>& work) { std::thread(work).join(); }
};

TEST_F(DocumentUndoTest, SectionsNestAndOtherThreadsWaitForThem) {
    undo->disableUndoRegistration();
    undo->disableUndoRegistration();
    undo->enableUndoRegistration();
    EXPECT_EQ(undo->undoManager(), nullptr);
    std::atomic<bool> isInside = false;
    std::thread other([&] {
        UndoDisabled section(undo);
        isInside = true;
    });
    onThread([&] { undo->enableUndoRegistration(); }); // not the one that disabled it
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_FALSE(isInside);
    EXPECT_EQ(undo->undoManager(), nullptr);
    undo->enableUndoRegistration();
    other.join();
    EXPECT_NE(undo->undoManager(), nullptr);
    undo->enableUndoRegistration(); // one too many
    EXPECT_NE(undo->undoManager(), nullptr);
    undo->close();
    EXPECT_EQ(undo->undoManager(), nullptr);
    onThread([&] { UndoDisabled section(undo); }); // nobody waits for a closed document
}

TEST_F(DocumentUndoTest, ABlockOfAnotherThreadIsOneStep) {
    auto manager = undo->undoManager();
    set("opacity", 0.5); // a step of the main thread, whose turn is not over yet
    onThread([&] {
        EXPECT_THROW(manager->performThreadSafeUndoRegistrations([&] {
            set("opacity", 0.25);
            set("scale", 2);
            throw std::runtime_error("no more");
        }),
                     std::runtime_error);
    });
    manager->setUndoEnabled(false);
    manager->undo();
    EXPECT_EQ(layer->scale(), 2);
    manager->setUndoEnabled(true);
    manager->undo();
    EXPECT_EQ(layer->scale(), 1);
    EXPECT_EQ(layer->opacity(), 0.5);
    EXPECT_TRUE(manager->groupsByEvent());
    manager->performThreadSafeUndoRegistrations([&] { set("scale", 3); });
    set("opacity", 0.1); // on the main thread both belong to the turn
    manager->undo();
    EXPECT_EQ(layer->scale(), 1);
    EXPECT_EQ(layer->opacity(), 0.5);
}

TEST_F(DocumentUndoTest, EditsThatFollowEachOtherAreOneStep) {
    const auto manager = undo->undoManager();
    EditUndo steps(3'600'000);
    QVariantMap values{{"a", 0}, {"b", 0}};
    const auto exchange = [&](const QString& thing, const QVariant& state) {
        return std::exchange(values[thing], state);
    };
    const auto edit = [&](const QString& thing, int value) {
        steps.didEdit(undo, thing, exchange(thing, value), exchange, "Edit");
        manager->endTurn();
    };
    edit("a", 1);
    edit("b", 1);
    edit("a", 3);
    undo->isEdited = false; // as a save does
    edit("a", 4);

    const auto after = [&](void (HYUndoManager::*move)()) {
        ((*manager).*move)();
        return std::pair(values["a"].toInt(), values["b"].toInt());
    };
    EXPECT_EQ(after(&HYUndoManager::undo), std::pair(3, 1));
    EXPECT_EQ(after(&HYUndoManager::undo), std::pair(0, 0));
    EXPECT_FALSE(manager->canUndo());
    EXPECT_EQ(after(&HYUndoManager::redo), std::pair(3, 1));
    edit("a", 5);
    EXPECT_EQ(after(&HYUndoManager::undo), std::pair(3, 1));
}

TEST_F(DocumentUndoTest, EditsFromElsewhereLeaveAStepWhatTheyDidNotTouch) {
    const auto manager = undo->undoManager();
    EditUndo steps(3'600'000), others(3'600'000);
    QVariantMap values{{"a", 0}, {"b", 0}};
    const auto exchange = [&](const QString& thing, const QVariant& state) {
        return std::exchange(values[thing], state);
    };
    const auto edit = [&](EditUndo& edits, const QString& thing, int value) {
        edits.didEdit(undo, thing, exchange(thing, value), exchange, "Edit");
    };
    edit(steps, "a", 1);
    edit(steps, "b", 1);
    {
        const ChangesFromElsewhere remote;
        edit(others, "a", 7);
    }
    edit(steps, "b", 2);
    manager->undo();
    EXPECT_EQ(values, (QVariantMap{{"a", 7}, {"b", 0}}));
    EXPECT_FALSE(manager->canUndo());
}

TEST_F(DocumentUndoTest, ASaveEndsTheStepsOfAllThatIsEdited) {
    const auto other = make<Layer>();
    EditUndo steps[]{EditUndo(1000000), EditUndo(1000000)};
    const auto edit = [&](int index, const Ref<Layer>& each, double value) {
        const QVariant before = each->opacity();
        each->opacity = value;
        steps[index].didEdit(
            undo, "opacity", before,
            [each](const QString& key, const QVariant& state) {
                const QVariant had = each->valueForKey(key);
                each->setValueForKey(key, state);
                return had;
            },
            "Edit");
        EXPECT_TRUE(testing::spinUntil([&] { return undo->undoManager()->groupingLevel() == 0; }, 10000));
    };
    edit(0, layer, 0.9);
    edit(1, other, 0.9);
    undo->isEdited = false; // as a save does
    edit(0, layer, 0.8);
    edit(1, other, 0.8);
    for (int step = 0; step < 2; ++step) undo->undoManager()->undo();
    EXPECT_EQ(std::pair(layer->opacity(), other->opacity()), std::pair(0.9, 0.9)) << "as they were saved";
}

} // namespace
} // namespace vela
