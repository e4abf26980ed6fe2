#include "object/Property.h"

#include <gtest/gtest.h>
#include <thread>

namespace vela {
namespace {

struct Mix : Object {
    Property<double> level{this, "level", 0.5};
    Property<QString> name{this, "name"};
    Computed<bool> isLoud{this, "isLoud", {"level"}, [this] { return level() > 0.7; }};
};

struct Settings : Object {
    Property<Ref<Mix>> mix{this, "mix"};
    Property<Weak<Mix>> monitor{this, "monitor"};
    ListProperty<Ref<Mix>> mixes{this, "mixes"};
    Property<double> volume{this, "volume", 1.0, &Settings::clip};
    Property<int> bus{this, "bus", 0, &Settings::busChanged};
    Computed<bool> isReady{this, "isReady", {"mix.isLoud", "bus"}, [this] {
                               auto m = mix();
                               return m && m->isLoud() && bus() > 0;
                           }};
    double clip(double value) { return std::clamp(value, 0.0, 2.0); }
    void busChanged() { lastBus = bus(); }
    int lastBus = -1;
};

struct Show : Object {
    Property<Ref<Settings>> settings{this, "settings"};
    QVariant hand = 1;
    QVariant valueForUndefinedKey(const QString& key) const override { return key == "hand" ? hand : QVariant(); }
};

struct Heard {
    QStringList lines;
    ChangeHandler handler() {
        return [this](const Change& change) {
            QString line = change.isPrior ? "prior" : "";
            auto text = [](const QVariant& v) {
                if (v.typeId() == QMetaType::QVariantList) {
                    QStringList parts;
                    for (auto& e : v.toList()) parts << (e.isValid() ? e.toString() : "-");
                    return '[' + parts.join(',') + ']';
                }
                return v.isValid() ? v.toString() : QStringLiteral("-");
            };
            lines << line + text(change.oldValue) + ">" + text(change.newValue);
        };
    }
    QStringList take() { return std::exchange(lines, {}); }
};

TEST(Observation, FollowsAPathWhoseMiddleComesChangesAndGoes) {
    auto show = make<Show>();
    Heard heard;
    auto token = show->observe("settings.mix.level", Initial | Old | New, heard.handler());
    EXPECT_EQ(heard.take(), QStringList{"->-"});
    auto settings = make<Settings>();
    show->settings = settings;
    EXPECT_EQ(heard.take(), QStringList{"->-"});
    auto first = make<Mix>();
    settings->mix = first;
    first->level = 0.25;
    first->level = 0.25; // an equal value is told as well
    EXPECT_EQ(heard.take(), (QStringList{"->0.5", "0.5>0.25", "0.25>0.25"}));
    auto second = make<Mix>();
    settings->mix = second;
    first->level = 0.1; // no longer on the path
    EXPECT_EQ(heard.take(), QStringList{"0.25>0.5"});
    show->settings = nullptr;
    second->level = 0.9;
    EXPECT_EQ(heard.take(), QStringList{"0.5>-"});
    token.reset();
    show->settings = settings;
    EXPECT_TRUE(heard.lines.isEmpty());
}

TEST(Observation, HearsThatAWeaklyHeldObjectIsGone) {
    auto settings = make<Settings>();
    auto mix = make<Mix>();
    settings->monitor = mix;
    Heard heard;
    auto token = settings->observe("monitor.level", Old, heard.handler());
    mix->level = 1;
    mix.reset();
    EXPECT_EQ(heard.take(), (QStringList{"0.5>1", "1>-"}));
}

TEST(Observation, LooksThroughLists) {
    auto settings = make<Settings>();
    auto a = make<Mix>(), b = make<Mix>();
    a->name = QString("a");
    b->name = QString("b");
    Heard names, list;
    auto token = settings->observe("mixes.name", Old, names.handler());
    QList<int> indexes;
    std::vector<Change::Kind> kinds;
    auto listToken = settings->observe("mixes", Old | Prior, [&](const Change& change) {
        if (change.isPrior) return;
        indexes += change.indexes;
        kinds.push_back(change.kind);
    });
    settings->mixes.append(a);
    settings->mixes.insert(0, b);
    a->name = QString("c");
    settings->mixes.removeAt(0);
    b->name = QString("gone");
    EXPECT_EQ(names.take(), (QStringList{"[]>[a]", "[a]>[b,a]", "[b,a]>[b,c]", "[b,c]>[c]"}));
    EXPECT_EQ(indexes, (QList<int>{0, 0, 0}));
    EXPECT_EQ(kinds, (std::vector{Change::Insertion, Change::Insertion, Change::Removal}));
    EXPECT_FALSE(settings->mixes.removeAt(7));
}

TEST(Observation, TellsPriorAndComputedAndHandAnnouncedChanges) {
    auto settings = make<Settings>();
    Heard prior, ready, hand;
    auto t1 = settings->observe("volume", Old | Prior, prior.handler());
    settings->volume = 5;
    EXPECT_EQ(prior.take(), (QStringList{"prior1>-", "1>2"}));

    auto t2 = settings->observe("isReady", Old, ready.handler());
    auto mix = make<Mix>();
    settings->bus = 1;
    settings->mix = mix;
    mix->level = 1.0;
    EXPECT_EQ(ready.take(), (QStringList{"false>false", "false>false", "false>true"}));
    EXPECT_EQ(settings->lastBus, 1);

    auto show = make<Show>();
    auto t3 = show->observe("hand", Old | Prior, hand.handler());
    show->willChangeValueForKey("hand");
    show->hand = 2;
    show->didChangeValueForKey("hand");
    EXPECT_EQ(hand.take(), (QStringList{"prior1>-", "1>2"}));
}

TEST(Observation, AHandlerMayChangeEndAndObserve) {
    auto mix = make<Mix>();
    Token token;
    QStringList seen;
    token = mix->observe("level", New, [&](const Change& change) {
        seen << change.newValue.toString();
        if (change.value<double>() < 3)
            mix->level = change.value<double>() + 1;
        else
            token.reset();
    });
    mix->level = 1;
    mix->level = 9;
    EXPECT_EQ(seen, (QStringList{"1", "2", "3"}));
}

TEST(Observation, TwoWritersLeaveTheValueThatStaysAsTheLastNotice) {
    auto show = make<Show>();
    auto settings = make<Settings>();
    auto mix = make<Mix>();
    settings->mix = mix;
    show->settings = settings;
    int calls = 0; // guarded by the layer: no handler runs twice at a time
    double last = 0;
    auto token = show->observe("settings.mix.level", New, [&](const Change& change) {
        ++calls;
        last = change.value<double>();
    });
    constexpr int rounds = 5000;
    auto write = [&](int sign) {
        for (int i = 1; i <= rounds; ++i) mix->level = sign * i;
    };
    std::thread one(write, 1), two(write, -1);
    std::thread swapping([&] {
        for (int i = 0; i < 200; ++i) show->settings = settings;
    });
    one.join();
    two.join();
    swapping.join();
    EXPECT_EQ(last, mix->level());
    calls = 0;
    std::thread three(write, 1), four(write, -1);
    three.join();
    four.join();
    EXPECT_EQ(calls, 2 * rounds); // none is lost while the path stays
    EXPECT_EQ(last, mix->level());
}

TEST(Observation, AnObserverDiesWhileAnotherThreadIsInItsHandler) {
    struct Listener : Object {
        std::vector<double> heard = std::vector<double>(64);
        ~Listener() override { heard.clear(); }
    };
    auto mix = make<Mix>();
    std::atomic<bool> done = false;
    std::thread writer([&] {
        while (!done) mix->level = mix->level() + 1;
    });
    for (int i = 0; i < 300; ++i) {
        auto listener = make<Listener>();
        auto* raw = listener.get();
        auto token = mix->observe(raw, "level", New, [raw](const Change& change) {
            for (double& value : raw->heard) value = change.value<double>();
        });
        if (i % 2) listener.reset(); // the token goes after it
        std::this_thread::yield();
    }
    done = true;
    writer.join();
}

TEST(Object, IsReadAndSetByName) {
    auto show = make<Show>();
    show->settings = make<Settings>();
    show->settings->mix = make<Mix>();
    EXPECT_TRUE(show->setValueForKeyPath("settings.mix.level", 0.75f));
    EXPECT_EQ(show->valueForKeyPath("settings.mix.level"), QVariant(0.75));
    EXPECT_FALSE(show->setValueForKeyPath("settings.mix.level", "loud"));
    EXPECT_FALSE(show->setValueForKeyPath("settings.mix.isLoud", true));
    EXPECT_FALSE(show->setValueForKey("settings", toVariant(make<Mix>())));
    EXPECT_FALSE(show->setValueForKey("nothing", 1));
    EXPECT_EQ(show->settings->keys().first(), "mix");
    EXPECT_EQ(show->settings->className(), "Settings");
}

} // namespace
} // namespace vela
