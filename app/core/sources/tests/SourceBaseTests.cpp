#include "ProbeSource.h"
#include "app/core/sources/SourceControls.h"
#include "app/core/sources/SourceKind.h"
#include "app/core/sources/base/SourceStatistics.h"
#include "platform/object/NotificationCenter.h"

using namespace vela;
using namespace vela::testing;

const Fields ProbeSource::fields{{.key = "latency", .apiKey = "latency", .name = "Latency", .min = 20, .max = 8000}};
static const bool added = addSourceKind<ProbeSource>("ProbeSource", "test.probe");

static Ref<ProbeSource> restored(const QVariantMap& stored) {
    auto source = std::dynamic_pointer_cast<ProbeSource>(SourceClasses::shared().make("ProbeSource", nullptr));
    source->setIdentifier(stored["identifier"].toString());
    EXPECT_TRUE(source->setupWithProperties(stored));
    return source;
}

TEST(HYSource, ItsNameFallsBackAndIsAnnounced) {
    const auto source = make<ProbeSource>();
    QStringList changes;
    const Token token = source->observe("name", New | Old, [&](const Change& change) {
        changes.append(change.old<QString>() + ">" + change.value<QString>() +
                       (source->isUndoRegistrationEnabled() ? "" : " no undo"));
    });
    int posted = 0;
    const Token notice = NotificationCenter::shared().observe(source.get(), HYSourceNameDidChangeNotification,
                                                              source.get(), [&](Notification&) { ++posted; });
    source->nameFallback = "Camera 1";
    EXPECT_TRUE(source->setValueForKey("name", "Host"));
    source->setName("");
    EXPECT_EQ(posted, 0);
    ASSERT_TRUE(spinUntil([&] { return posted == 4; }));
    EXPECT_EQ(changes, (QStringList{source->identifier() + ">Camera 1", "Camera 1>Host", "Host>Camera 1",
                                    "Camera 1>Camera 1 no undo"}));
    EXPECT_FALSE(source->dictionaryRepresentation().contains("name"));
    source->nameFallback = QString();
    EXPECT_EQ(source->name(), "Unknown");
}

TEST(HYSource, AFieldIsSavedUndoneDescribedAndRemoteControlled) {
    const auto source = make<ProbeSource>();
    QString summary;
    const Token token = source->observe("summaryLine", New, [&](const Change& now) { summary = now.value<QString>(); });
    source->updateWithAPIData({{"latency", 300}, {"name", "Far"}});
    source->updateWithAPIData({{"latency", 1}, {"name", ""}});
    EXPECT_EQ(summary, "300");
    const auto copy = restored(source->dictionaryRepresentation());
    QVariantMap attributes;
    copy->addSourceSpecificAPIData(attributes);
    EXPECT_EQ(attributes, (QVariantMap{{"latency", 300}}));
    EXPECT_EQ(copy->name(), "Far");
    EXPECT_EQ(copy->typeIdentifier(), "test.probe");
    EXPECT_EQ(copy->undoablePropertiesAndActionNames().keys(), (QStringList{"latency", "name"}));
    EXPECT_EQ(SourceKind::named("ProbeSource")->apiParameterDescriptions().value(0).toMap()["default-value"], 120);
}

TEST(HYSource, RestoresWhatItCanAndOnlyItself) {
    const auto source = restored({{"identifier", "old.camera.3"},
                                  {"isExpanded", "no"},
                                  {"KeepActive", true},
                                  {"name", 5},
                                  {"filters", QVariantList{"nonsense"}},
                                  {"PTZPositions", QVariantList{QVariantMap{{"pan", 0.5}}}}});
    EXPECT_EQ(source->dictionaryRepresentation(),
              (QVariantMap{{"class", "ProbeSource"},
                           {"identifier", "old.camera.3"},
                           {"sourceNumber", 3},
                           {"isExpanded", true},
                           {"filtersExpanded", false},
                           {"hideFromSourceRepository", false},
                           {"KeepActive", true},
                           {"nameFallback", source->nameFallback()},
                           {"latency", 120},
                           {"PTZPositions", QVariantList{QVariantMap{{"pan", 0.5}}}}}));
    EXPECT_EQ(source->setupWithProperties({{"identifier", "B"}, {"name", "B"}}).error().localizedDescription(),
              "Identifiers doesn't match: old.camera.3 != B");
    EXPECT_EQ(source->setupWithProperties({{"identifier", 7}}).error().localizedDescription(), "Invalid identifier: 7");
    EXPECT_NE(source->name(), "B");
}

TEST(HYSource, FiltersComeBackWholeAndWhatIsMissingIsKept) {
    const auto source = make<ProbeSource>(), mask = make<ProbeSource>();
    source->addFilter("crop")->setValue(12.5, "left");
    const auto masking = source->addFilter("mask");
    masking->setSource(mask, "mask");
    source->filterChain().setHotKeys({{"by", NMHotkey(49, 0x20000)}}, *masking);
    EXPECT_TRUE(source->isUsingSource(mask.get()));

    QVariantMap stored = source->dictionaryRepresentation();
    QVariantList records = stored["filters"].toList();
    records.insert(1, QVariantMap{{"filterIdentifier", "from.elsewhere"}, {"filterVersion", 2.0}, {"more", 1}});
    stored["filters"] = records;

    const auto copy = restored(stored);
    ASSERT_TRUE(copy->setupWithProperties(stored)); // as when it is pasted over itself
    ASSERT_EQ(copy->filters.size(), 2);
    copy->updateFilterWithSourcesWithProperties(stored, [](const QString&) { return nullptr; });
    EXPECT_EQ(copy->dictionaryRepresentation(), stored);
    copy->updateFilterWithSourcesWithProperties(stored, [&](const QString&) { return mask; });
    EXPECT_TRUE(copy->isUsingSource(mask.get()));
    EXPECT_EQ(copy->filters.at(0)->valueForInputKey("left"), 12.5);
    EXPECT_EQ(copy->dictionaryRepresentation(), stored);

    QVariantMap named;
    copy->determineSavingDependencies(named);
    EXPECT_EQ(named["sources"].toStringList(), QStringList(mask->identifier()));
    mask->isLayerProvided = true;
    EXPECT_EQ(copy->dictionaryRepresentation()["filters"].toList()[2].toMap()["filterSources"].toMap()["mask"],
              "HYVideoSource_InputKeyDefaultValue");
    QVariantMap dependencies;
    source->determineSavingDependencies(dependencies);
    copy->determineSavingDependencies(dependencies);
    EXPECT_EQ(dependencies["filterTemplates"].toStringList().size(), 2);
}

TEST(HYSource, AHotKeyTogglesEveryInputThatHasIt) {
    const auto source = make<ProbeSource>();
    for (int i = 0; i < 2; ++i) {
        const auto filter = source->addFilter("mask");
        source->filterChain().setHotKeys({{"by", NMHotkey(49, 0x20000)}, {"other", NMHotkey()}}, *filter);
    }
    EXPECT_FALSE(source->filterChain().triggerInputs(NMHotkey(49, 0)));
    EXPECT_FALSE(source->filterChain().triggerInputs(NMHotkey()));
    EXPECT_TRUE(source->filterChain().triggerInputs(NMHotkey(49, 0x30000))); // with Caps Lock
    for (const auto& filter : source->filters()) EXPECT_TRUE(filter->valueForInputKey("by").toBool());
}

TEST(HYSource, ServesItsForemostTargetAndSoDoTheSourcesOfItsFilters) {
    const auto source = make<ProbeSource>(), mask = make<ProbeSource>();
    source->addFilter("mask")->setSource(mask, "mask");
    const struct {
        int change;
        HYRenderingTarget target, served;
    } steps[] = {{+1, HYRenderingTargetNone, HYRenderingTargetNone},
                 {+1, HYRenderingTargetCropPreview, HYRenderingTargetCropPreview},
                 {+1, HYRenderingTargetEmbedded, HYRenderingTargetEmbedded},
                 {+1, HYRenderingTargetPreview, HYRenderingTargetPreview},
                 {+1, HYRenderingTargetProgram, HYRenderingTargetProgram},
                 {+1, HYRenderingTargetProgram, HYRenderingTargetProgram},
                 {-1, HYRenderingTargetProgram, HYRenderingTargetProgram},
                 {-1, HYRenderingTargetProgram, HYRenderingTargetPreview},
                 {-1, HYRenderingTargetProgram, HYRenderingTargetPreview},
                 {-1, HYRenderingTargetEmbedded, HYRenderingTargetPreview},
                 {-1, HYRenderingTargetPreview, HYRenderingTargetCropPreview},
                 {-1, HYRenderingTargetCropPreview, HYRenderingTargetNone}};
    for (const auto [change, target, served] : steps) {
        change > 0 ? source->activateForRenderingTarget(target) : source->deactivateForRenderingTarget(target);
        EXPECT_EQ(source->renderingTarget(), served);
        EXPECT_EQ(mask->renderingTarget(), served);
    }
    for (const auto& each : {source, mask})
        EXPECT_EQ(std::pair(each->starts.load(), each->stops.load()), std::pair(1, 1));

    source->activateForRenderingTarget(HYRenderingTargetProgram);
    const auto filter = source->filterChain().removeFilterAtIndex(0);
    EXPECT_FALSE(mask->active());
    source->filterChain().addFilter(filter, 9);
    EXPECT_TRUE(mask->active());
    source->cleanup();
    source->activateForRenderingTarget(HYRenderingTargetPreview);
    EXPECT_FALSE(mask->active());
    EXPECT_EQ(std::pair(source->starts.load(), source->stops.load()), std::pair(2, 2));
}

TEST(HYSource, ASourceThatIsItsOwnMaskStopsAndIsFreed) {
    auto source = make<ProbeSource>();
    source->addFilter("mask")->setSource(source, "mask");
    source->activateForRenderingTarget(HYRenderingTargetProgram);
    source->deactivateForRenderingTarget(HYRenderingTargetProgram);
    EXPECT_FALSE(source->active());
    source->cleanup();
    const Weak<ProbeSource> weak = std::exchange(source, nullptr);
    EXPECT_TRUE(spinUntil([&] { return weak.expired(); }));
}

TEST(HYSource, SourcesThatMaskEachOtherRunAndStopTogether) {
    const Ref<ProbeSource> ring[] = {make<ProbeSource>(), make<ProbeSource>(), make<ProbeSource>()};
    const auto running = [&] { return std::ranges::count_if(ring, [](const auto& one) { return one->active(); }); };
    ring[0]->activateForRenderingTarget(HYRenderingTargetProgram);
    for (int i = 0; i < 3; ++i) ring[i]->addFilter("mask")->setSource(ring[(i + 1) % 3], "mask");
    EXPECT_EQ(running(), 3);
    ring[1]->activateForRenderingTarget(HYRenderingTargetPreview);
    ring[0]->deactivateForRenderingTarget(HYRenderingTargetProgram);
    for (const auto& one : ring) {
        EXPECT_EQ(one->renderingTarget(), HYRenderingTargetPreview);
        EXPECT_EQ(one->stops, 0);
    }
    ring[1]->deactivateForRenderingTarget(HYRenderingTargetPreview);
    EXPECT_EQ(running(), 0);

    std::vector<std::jthread> engines;
    for (int i = 0; i < 4; ++i)
        engines.emplace_back([source = ring[i % 3], target = HYRenderingTarget(1 + i % 2)] {
            for (int turn = 0; turn < 500; ++turn) {
                source->activateForRenderingTarget(target);
                source->deactivateForRenderingTarget(target);
            }
        });
    for (int turn = 0; turn < 200; ++turn) ring[2]->filters.at(0)->setSource(ring[turn % 2], "mask");
    engines.clear();
    EXPECT_EQ(running(), 0);
    for (const auto& one : ring) one->cleanup();
}

TEST(HYSource, PublishesTheHighestTallyOfThoseWhoAreThere) {
    const auto source = make<ProbeSource>();
    QList<unsigned> published;
    const Token token =
        source->observe("tallyState", New, [&](const Change& now) { published.append(now.value<unsigned>()); });
    auto preview = make<Object>(), output = make<Object>();
    source->updateTallyState(HYTallyStatePreview, preview.get());
    source->updateTallyState(HYTallyStatePreview, preview.get());
    source->updateTallyState(HYTallyStateProgram, output.get());
    source->updateTallyState(HYTallyStateOff, output.get());
    source->updateTallyState(HYTallyStateProgram, output.get());
    output.reset();
    source->updateTallyState(HYTallyStateInUse, preview.get());
    EXPECT_EQ(published, (QList<unsigned>{20, 40, 20, 40, 10}));
}

TEST(HYSource, PassesOnCommandsOfCompositions) {
    struct Player : ProbeSource, HYMediaControllable, HYSourcePTZControls {
        void setMediaControllableDelegate(const Weak<HYMediaControllableDelegate>&) override {}
        bool isPlaying() const override { return false; }
        MediaTime playbackTime() const override { return {}; }
        MediaTime playbackDuration() const override { return {}; }
        quint64 supportedMediaControls() const override { return 0; }
        quint64 availableMediaControls() const override { return 0; }
        bool deactivateMediaControls(quint64) override { return false; }
        bool activateMediaControls(quint64 controls, const QVariantMap& options) override {
            heard << controls << options;
            return true;
        }
        void updatePTZValues(const QVariantMap& values) override { heard << values; }
        QVariantList heard;
    };
    const auto player = make<Player>();
    for (const char* command : {"pause", "dance", "seektotime:12.5"})
        player->processMetaData({{"mediaControlCommand", command}});
    player->processPTZValues({{"pan", 1}});
    player->hasPTZSupport = true;
    player->processPTZValues({{"pan", 2}});
    EXPECT_EQ(player->heard,
              (QVariantList{2, QVariantMap(), 8192, QVariantMap{{"time", 12.5}}, QVariantMap{{"pan", 2}}}));
}

namespace {

// Frames whose stamps are their times of arrival.
struct Arrivals {
    Arrivals() { statistics.reset(); }
    void after(int milliseconds, int count = 1) {
        for (int i = 0; i < count; ++i) {
            now += milliseconds * 1'000'000ull;
            statistics.frameDidArrive(MediaTime::fromNanoseconds(now), now);
        }
    }
    double operator[](const char* key) const { return statistics.performanceData({}, now)[key].toDouble(); }
    SourceStatistics statistics;
    uint64_t now = 5'000'000'000;
};

} // namespace

TEST(SourceStatistics, LearnsTheRateAndCountsLateFrames) {
    Arrivals arrivals;
    arrivals.after(0, 2); // equal stamps are no rate
    arrivals.after(40);
    EXPECT_DOUBLE_EQ(arrivals["FPSExpected"], 25);
    arrivals.after(40, 30);
    EXPECT_EQ(arrivals["DroppedFrames"], 0);
    arrivals.after(80);
    EXPECT_EQ(arrivals["DroppedFrames"], 1);
    arrivals.after(20, 100);
    EXPECT_DOUBLE_EQ(arrivals["FPSExpected"], 50);
    arrivals.after(40, 220);
    EXPECT_DOUBLE_EQ(arrivals["FPS"], 25);
    EXPECT_DOUBLE_EQ(arrivals["FPSExpected"], 25);
    EXPECT_TRUE(arrivals.statistics.performanceData({}, arrivals.now + 1'000'000'000).isEmpty());
}

TEST(SourceStatistics, UnevenFramesAreNotDropped) {
    const struct {
        const char* what;
        std::vector<int> gaps;
        double rate;
    } cases[] = {{"a page at 60", {9, 24, 17, 16, 10, 24}, 60},
                 {"a film of 30 in a show of 25", {33, 33, 34, 33, 67}, 25}};
    for (const auto& [what, gaps, rate] : cases) {
        Arrivals arrivals;
        for (int round = 0; round < 200; ++round)
            for (const int gap : gaps) arrivals.after(gap);
        EXPECT_EQ(arrivals["DroppedFrames"], 0) << what;
        EXPECT_NEAR(arrivals["FPSExpected"], rate, 1) << what;
    }
}

TEST(SourceStatistics, MeasuresFiltersAgainstWhatIsLeftOfThePeriod) {
    const struct {
        double chain, chainLoad, slowLoad;
    } cases[] = {{0.020, 5, 3.75}, {0.036, 9, 150 / 21.25}, {0.080, 20, 10}};
    for (const auto [chain, chainLoad, slowLoad] : cases) {
        Arrivals arrivals;
        arrivals.after(40, 150);
        arrivals.statistics.filtersDidRender(chain);
        const QVariantMap data = arrivals.statistics.performanceData({{"quick", 0.005}, {"slow", 0.015}}, arrivals.now);
        EXPECT_NEAR(data["FiltersRenderLoad"].toDouble(), chainLoad, 1e-6);
        EXPECT_NEAR(data["Filters"].toMap()["FilterRenderTime"].toMap()["slow"].toMap()["FilterRenderLoad"].toDouble(),
                    slowLoad, 1e-6);
    }
}
