#include "platform/object/Property.h"

#include <gtest/gtest.h>
#include <latch>
#include <map>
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

TEST(Observation, AListOfOneIsAListAndItsOnlyEntryMayGo) {
    auto settings = make<Settings>();
    auto mix = make<Mix>();
    settings->mixes = {mix};
    Heard heard;
    auto token = settings->observe("mixes.level", Initial | Old | Prior, heard.handler());
    mix->level = 0.75;
    settings->mixes.clear();
    EXPECT_EQ(heard.take(), (QStringList{"->[0.5]", "prior[0.5]>-", "[0.5]>[0.75]", "prior[0.75]>-", "[0.75]>[]"}));
}

TEST(Observation, OldValuesKeepNobodyAlive) {
    auto show = make<Show>();
    show->settings = make<Settings>();
    auto mix = make<Mix>();
    int gone = 0;
    auto token = show->observe("settings.monitor", Initial | Old, [&](const Change& change) {
        if (!change.newValue.isValid()) ++gone;
    });
    show->settings->monitor = mix;
    Weak<Mix> weak = mix;
    mix.reset();
    EXPECT_TRUE(weak.expired());
    EXPECT_EQ(gone, 1); // the initial call; a weak link that empties itself is no change of the property
    show->settings = nullptr;
    EXPECT_EQ(gone, 2);
}

TEST(Observation, EndsWithTheObservedObject) {
    auto settings = make<Settings>();
    auto mix = make<Mix>();
    settings->mix = mix;
    Heard heard;
    auto token = settings->observe("mix.level", New, heard.handler());
    settings.reset();
    mix->level = 1;
    EXPECT_EQ(heard.take(), QStringList());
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

TEST(Observation, AThrowingHandlerKeepsNobodyFromHearing) {
    auto mix = make<Mix>();
    Heard heard;
    auto failing = mix->observe("level", New, [](const Change&) { throw std::runtime_error("no"); });
    auto other = mix->observe("level", New, heard.handler());
    EXPECT_THROW(mix->level = 1, std::runtime_error);
    EXPECT_THROW(mix->level = 2, std::runtime_error);
    EXPECT_EQ(heard.take(), (QStringList{"->1", "->2"}));
    EXPECT_THROW((void)mix->observe("level", Initial, [](const Change&) { throw std::runtime_error("no"); }),
                 std::runtime_error);
    failing.reset();
    mix->level = 3;
    EXPECT_EQ(heard.take(), QStringList("->3"));
}

TEST(Observation, SeveralPropertiesChangeAsOne) {
    struct Range : Object {
        Property<int> from{this, "from", 0}, to{this, "to", 1};
    };
    auto range = make<Range>();
    QStringList heard;
    auto hear = [&](const Change&) { heard << QString("%1-%2").arg(range->from()).arg(range->to()); };
    auto from = range->observe("from", New, hear), to = range->observe("to", New, hear);
    Notices notices;
    range->from.set(5, notices);
    range->to.set(9, notices);
    EXPECT_TRUE(heard.isEmpty());
    notices.deliver();
    EXPECT_EQ(heard, (QStringList{"5-9", "5-9"}));
}

TEST(Observation, AWriterCallsTheHandlerItselfWhileAnotherThreadIsInIt) {
    for (const char* path : {"mix.level", "mixes.level", "isReady"}) {
        auto settings = make<Settings>();
        auto mix = make<Mix>();
        settings->mix = mix;
        settings->mixes = {mix};
        std::latch entered(1), released(1);
        std::atomic<int> callsHere = 0, callsThere = 0;
        auto token = settings->observe(path, Old, [&, here = std::this_thread::get_id()](const Change&) {
            if (std::this_thread::get_id() == here) return void(++callsHere);
            if (++callsThere > 1) return;
            entered.count_down();
            released.wait();
        });
        std::thread other([&] { mix->level = 1; });
        entered.wait();
        mix->level = 2;
        EXPECT_EQ(callsHere, 1) << path;
        released.count_down();
        other.join();
        EXPECT_EQ(callsThere, 1) << path;
    }
}

TEST(Observation, EachWriterHearsEachOfItsWritesWhileThePathIsSetAgain) {
    auto show = make<Show>();
    auto settings = make<Settings>();
    auto mix = make<Mix>();
    settings->mix = mix;
    show->settings = settings;
    static thread_local double heard;
    auto token = show->observe("settings.mix.level", Old, [](const Change& change) { heard = change.value<double>(); });
    std::atomic<int> missed = 0, writing = 2;
    auto write = [&](int sign) {
        for (int i = 1; i <= 5000; ++i) {
            mix->level = sign * i;
            if (heard != sign * i) ++missed;
        }
        --writing;
    };
    std::jthread one(write, 1), two(write, -1);
    while (writing > 0) show->settings = settings;
    EXPECT_EQ(missed, 0);
}

TEST(Observation, FaultsOfAClassAreReported) {
    struct Faulty : Object {
        Property<int> base{this, "base", 0};
        Property<Weak<Faulty>> peer{this, "peer"};
        Computed<int> hen{this, "hen", {"egg"}, [this] { return base(); }};
        Computed<int> egg{this, "egg", {"hen", "base"}, [this] { return base(); }};
        Computed<int> echo{this, "echo", {"peer.echo", "base"}, [this] { return base(); }};
        Computed<int> misspelt{this, "misspelt", {"bsae", "base"}, [this] { return base(); }};
    };
    auto one = make<Faulty>(), other = make<Faulty>();
    one->peer = other;
    other->peer = one;
    static QStringList warnings;
    const auto usual = qInstallMessageHandler([](QtMsgType, const auto&, const QString& text) { warnings += text; });
    struct {
        const char *path, *warning;
        int calls;
    } cases[] = {{"peer.base", "", 0},
                 {"peer.bass", "The observed key \"bass\" of Faulty names no property", 0},
                 {"misspelt", "The observed key \"bsae\" of Faulty names no property", 1},
                 {"hen", "The observed key \"hen\" of Faulty depends on itself", 1},
                 {"echo", "The observed key \"echo\" of Faulty depends on itself", 1}};
    for (auto [path, warning, calls] : cases) {
        Heard heard;
        auto token = one->observe(path, New, heard.handler());
        one->base = 1;
        EXPECT_EQ(std::exchange(warnings, {}).join('|').toStdString(), warning);
        EXPECT_EQ(heard.lines.size(), calls) << path;
    }
    qInstallMessageHandler(usual);

    struct Shared : virtual Object {
        Property<int> count{this, "count", 0};
    };
    EXPECT_THROW(make<Shared>(), std::logic_error);
}

// Every link of the paths comes, changes and goes at the same time, on four threads.
TEST(Observation, EveryLinkChangesAtOnce) {
    auto show = make<Show>();
    show->settings = make<Settings>();
    std::map<QString, QVariant> told{{"settings.mix.level", {}},
                                     {"settings.mixes.level", {}},
                                     {"settings.monitor.level", {}},
                                     {"settings.isReady", {}}};
    std::mutex mutex;
    std::vector<Token> tokens;
    for (auto& entry : told)
        tokens.push_back(show->observe(entry.first, Initial | Old | Prior, [&](const Change& change) {
            std::lock_guard lock(mutex);
            if (!change.isPrior) entry.second = change.newValue;
        }));
    std::vector<std::thread> threads;
    auto repeat = [&](auto step) {
        threads.emplace_back([step, &show] {
            for (int i = 0; i < 1000; ++i)
                if (auto settings = show->settings()) step(*settings, i);
        });
    };
    repeat([&](Settings&, int i) {
        if (i % 10 == 0) show->settings = make<Settings>();
    });
    repeat([](Settings& settings, int i) { settings.mix = i % 3 ? make<Mix>() : nullptr; });
    repeat([](Settings& settings, int i) {
        if (i % 5)
            settings.mixes.insert(0, make<Mix>());
        else
            settings.mixes = {};
    });
    repeat([](Settings& settings, int i) {
        settings.bus = i;
        auto mix = settings.mix();
        settings.monitor = mix;
        if (mix) mix->level = i;
        for (const auto& entry : settings.mixes()) entry->level = i;
    });
    for (auto& thread : threads) thread.join();

    // All paths lead to the objects that stayed.
    const auto settings = show->settings();
    if (!settings->mix()) settings->mix = make<Mix>();
    if (settings->monitor().expired()) settings->monitor = settings->mix();
    if (settings->mixes.isEmpty()) settings->mixes.append(make<Mix>());
    for (auto& [path, value] : told) value = "not told";
    for (const auto& mix : {settings->mix(), settings->monitor().lock(), settings->mixes.at(0)}) mix->level = 0.8;
    for (auto& [path, value] : told) EXPECT_EQ(value, show->valueForKeyPath(path)) << path.toStdString();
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
    EXPECT_EQ(show->settings->keys(),
              (QStringList{"mix", "monitor", "mixes", "volume", "bus", "isReady"})); // in the order of declaration
    EXPECT_EQ(show->settings->className(), "Settings");
}

} // namespace
} // namespace vela
