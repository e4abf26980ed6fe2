// What the object layer costs beside plain C++.
#include "Ratios.h"
#include "platform/object/Property.h"

#include <benchmark/benchmark.h>
#include <thread>

namespace vela {
namespace {

// Sixty values, mixed as in the settings of an output, and the same ones in a plain struct.
struct Settings : Object {
    double clip(double value) { return std::clamp(value, 0.0, 1.0); }
    void modeChanged() {}
    struct Group {
        Property<double> x, y, width;
        Property<bool> isOn;
        Property<int> count;
        Property<QString> name;
        explicit Group(Settings* owner)
            : x(owner, "x", 0.0),
              y(owner, "y", 0.0),
              width(owner, "width", 1920.0),
              isOn(owner, "isOn", true),
              count(owner, "count", 3),
              name(owner, "name", QStringLiteral("Untitled")) {}
    };
    Group groups[9] = {Group(this), Group(this), Group(this), Group(this), Group(this),
                       Group(this), Group(this), Group(this), Group(this)};
    Property<double> volume{this, "volume", 1.0, &Settings::clip}, pan{this, "pan", 0.5, &Settings::clip};
    Property<double> delay{this, "delay", 0.0};
    Property<bool> isMuted{this, "isMuted", false};
    Property<int> mode{this, "mode", 0, &Settings::modeChanged};
    Property<QString> title{this, "title"};
};

struct PlainSettings {
    struct Group {
        double x = 0, y = 0, width = 1920;
        bool isOn = true;
        int count = 3;
        QString name = QStringLiteral("Untitled");
    };
    Group groups[9];
    double volume = 1, pan = 0.5, delay = 0;
    bool isMuted = false;
    int mode = 0;
    QString title;
};

// What one run of a candidate repeats, so that it lasts about a millisecond.
template <typename F> std::function<void()> repeated(int times, F work) {
    return [times, work]() mutable {
        for (int i = 0; i < times; ++i) work();
    };
}

bool making() {
    Ratios ratios;
    const int object = ratios.add("5000 objects with 60 properties",
                                  repeated(5000, [] { benchmark::DoNotOptimize(make<Settings>()); }));
    const int plain = ratios.add("5000 plain structs with the same members",
                                 repeated(5000, [] { benchmark::DoNotOptimize(std::make_shared<PlainSettings>()); }));
    ratios.run(300);
    return ratios.atMost(object, plain, 5);
}

struct Mix : Object {
    Property<double> level{this, "level", 0.5};
};
struct Channel : Object {
    Property<Ref<Mix>> mix{this, "mix", make<Mix>()};
};
struct Show : Object {
    Property<Ref<Channel>> channel{this, "channel", make<Channel>()};
};

bool setting() {
    auto show = make<Show>();
    auto mix = show->channel->mix();
    double heard = 0, value = 0;
    auto token = show->observe(show.get(), "channel.mix.level", New,
                               [&](const Change& change) { heard = change.value<double>(); });
    std::function<void(double)> handler = [&](double now) { heard = now; };
    std::mutex mutex;

    Ratios ratios;
    const int observed = ratios.add("10000 values set, observed through three steps", repeated(10000, [&] {
                                        mix->level = ++value;
                                        benchmark::DoNotOptimize(heard);
                                    }));
    const int called = ratios.add("10000 calls of a std::function under a mutex", repeated(10000, [&] {
                                      std::lock_guard lock(mutex);
                                      handler(++value);
                                      benchmark::DoNotOptimize(heard);
                                  }));
    ratios.run(300);
    return ratios.atMost(observed, called, 10);
}

} // namespace
} // namespace vela

int main() {
    // The application always has threads; with a single one, locks and counters would cost less than they do there.
    std::thread([] {}).join();
    const bool isCheap = vela::making(), isQuick = vela::setting();
    return isCheap && isQuick ? 0 : 1;
}
