#include "app/base/uikit/concurrency/HYKVOController.h"
#include "app/base/uikit/concurrency/PrivateQueues.h"
#include "platform/object/Property.h"
#include "platform/testing/Testing.h"

#include <gtest/gtest.h>

namespace vela {
namespace {

struct Fader : Object {
    Property<int> level{this, "level", 1}, pan{this, "pan", 0};
    Ref<HYKVOController> controller;
};

struct HYKVOControllerTest : ::testing::Test {
    Ref<Fader> observer = make<Fader>(), fader = make<Fader>();
    Ref<HYKVOController> controller = make<HYKVOController>(observer);
    std::mutex mutex;
    QStringList heard;

    HYKVOController::Block hear(const QString& where = {}, std::function<bool()> isRight = {}) {
        return [this, where, isRight](auto& who, auto& object, auto& change) {
            EXPECT_EQ(who, observer);
            EXPECT_EQ(object, fader);
            EXPECT_TRUE(!isRight || isRight());
            std::lock_guard lock(mutex);
            heard << where + change.keyPath + change.newValue.toString();
        };
    }
    QStringList take(int count) {
        testing::spinUntil([&] {
            std::lock_guard lock(mutex);
            return heard.size() >= count;
        });
        std::lock_guard lock(mutex);
        return std::exchange(heard, {});
    }
};

TEST_F(HYKVOControllerTest, DeliversLaterInOrderAndOnceForAKeyPath) {
    controller->asyncObserveOnMainQueue(fader, {"level", "pan"}, New | Initial, hear());
    controller->asyncObserveOnMainQueue(fader, {"level"}, New, hear("second"));
    controller->asyncObserveOnMainQueue(nullptr, {"level"}, New, hear("none"));
    controller->asyncObserveOnMainQueue(fader, {""}, New, hear("none"));
    fader->level = 2;
    fader->level = 3;
    EXPECT_TRUE(heard.isEmpty()); // never inside the setter
    EXPECT_EQ(take(4), (QStringList{"level1", "pan0", "level2", "level3"}));
    controller->unobserve(fader, "level");
    fader->level = 4;
    fader->pan = 5;
    EXPECT_EQ(take(1), QStringList("pan5"));
}

TEST_F(HYKVOControllerTest, UsesTheQueueOfTheMoment) {
    const Queue first = controller->asyncQueue(), second("other");
    EXPECT_EQ(first.label(), controller->instanceName("asyncQueue"));
    Queue expected = first;
    controller->asyncObserve(fader, {"level"}, New, hear("", [&] { return hy_dispatch_is_current_queue(expected); }));
    fader->level = 2;
    EXPECT_EQ(take(1), QStringList("level2"));
    controller->setAsyncQueue(expected = second);
    fader->level = 3;
    EXPECT_EQ(take(1), QStringList("level3"));
    EXPECT_FALSE(hy_dispatch_is_current_queue(first));
}

TEST_F(HYKVOControllerTest, EndsWithTheObserverAndHoldsNobodyInACircle) {
    observer->controller = controller;
    controller->observe(observer, {"level"}, New, [](auto&, auto&, auto&) {});
    controller->observe(fader, {"level"}, New, hear());
    Weak<Object> weakObserver = observer, weakFader = fader;
    fader.reset();
    EXPECT_FALSE(weakFader.expired()); // lives as long as it is observed
    controller.reset();
    observer.reset();
    EXPECT_TRUE(weakObserver.expired());
    EXPECT_TRUE(weakFader.expired());
    EXPECT_TRUE(heard.isEmpty());
}

TEST(PrivateQueues, TellWhoseTheyAre) {
    auto owner = make<Fader>();
    const QString address = QString::number(quintptr(owner.get()), 16);
    EXPECT_EQ(hy_dispatch_queue_create(owner.get(), "levels").label(), "Fader-0x" + address + ".levels");
    EXPECT_EQ(hy_dispatch_queue_create(owner.get()).label(), "Fader-0x" + address);
    EXPECT_EQ(hy_dispatch_queue_create(nullptr, "alone").label(), "alone");
    EXPECT_EQ(hy_dispatch_queue_create(nullptr).label(), "");
}

} // namespace
} // namespace vela
