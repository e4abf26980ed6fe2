#include "platform/object/NotificationCenter.h"

#include <gtest/gtest.h>
#include <thread>

namespace vela {
namespace {

struct Listener : Object {};

TEST(NotificationCenter, CallsTheRightObserversInOrderAndReturnsWhatTheyAdded) {
    NotificationCenter center;
    auto listener = make<Listener>(), one = make<Listener>(), two = make<Listener>();
    QStringList heard;
    std::vector<std::function<void()>> waiting;
    auto hear = [&](const QString& who) {
        return [&heard, who](Notification& notification) {
            heard << who;
            notification.userInfo.insert("handled", who);
        };
    };
    Token tokens[] = {
        center.observe(listener.get(), "Opened", nullptr, hear("any")),
        center.observe(listener.get(), "Opened", one.get(), hear("one")),
        center.observe("Closed", hear("closed")),
        center.observe("Opened", hear("later"), [&](auto call) { waiting.push_back(std::move(call)); }),
    };
    EXPECT_EQ(center.post("Opened", one.get(), {{"url", "x"}}).userInfo,
              (QVariantMap{{"url", "x"}, {"handled", "one"}}));
    EXPECT_EQ(center.post("Opened", two.get()).sender, two);
    EXPECT_EQ(heard, (QStringList{"any", "one", "any"}));
    ASSERT_EQ(waiting.size(), 2u);
    waiting[0]();
    EXPECT_EQ(heard.last(), "later");

    heard.clear();
    tokens[3].reset();
    waiting[1](); // ended before its turn came
    listener.reset();
    center.post("Opened", one.get());
    center.post("Closed");
    EXPECT_EQ(heard, QStringList{"closed"});
}

TEST(NotificationCenter, AThrowingObserverKeepsNobodyFromHearing) {
    NotificationCenter center;
    int heard = 0;
    auto first = center.observe("Failed", [](Notification&) { throw std::runtime_error("first"); });
    Token second;
    second = center.observe("Failed", [&](Notification&) {
        ++heard;
        second.reset(); // within its own call
    });
    EXPECT_THROW(center.post("Failed"), std::runtime_error);
    EXPECT_THROW(center.post("Failed"), std::runtime_error);
    EXPECT_EQ(heard, 1);
}

TEST(NotificationCenter, ObserversComeAndGoWhileOthersPost) {
    NotificationCenter center;
    std::atomic<bool> done = false;
    std::thread poster([&] {
        while (!done) center.post("Tick");
    });
    for (int i = 0; i < 2000; ++i) {
        auto listener = make<Listener>();
        auto token = center.observe(listener.get(), "Tick", nullptr, [raw = listener.get()](Notification&) {
            EXPECT_FALSE(raw->weak_from_this().expired());
        });
        if (i % 2) listener.reset();
    }
    done = true;
    poster.join();
}

} // namespace
} // namespace vela
