#include "app/base/shell/settings/HYUserDefaults.h"
#include "app/core/show/Field.h"
#include "app/core/show/HYShowController.h"
#include "app/core/show/HYShowMetadata.h"
#include "app/core/show/HYShowSettings.h"
#include "app/core/show/OutsideName.h"
#include "app/core/show/RemoteAddresses.h"
#include "app/core/show/Show.h"
#include "app/core/undo/HYUndoManager.h"
#include "platform/object/NotificationCenter.h"
#include "platform/testing/Testing.h"

#include <gtest/gtest.h>

using namespace vela;
using vela::testing::spinUntil;

namespace {

struct Link : Object {
    Property<int> mode{this, "mode", 0}, latency{this, "latency", 120};
    Property<QString> host{this, "host"}, status{this, "status", "idle"};
};
const Fields linkFields{
    {.key = "mode", .apiKey = "mode", .name = "Mode", .choices = {"caller", "listener"}},
    {.key = "latency", .apiKey = "latency", .name = "Latency", .min = 20, .max = 8000, .unit = "ms"},
    {.key = "host", .apiKey = "host", .name = "Host", .storedKey = "Host"},
    {.key = "status", .apiKey = "status", .isReadOnly = true}};

TEST(OutsideNames, OfTheShowsThatWantOneTheFirstHasIt) {
    const auto tonight = make<Show>(), next = make<Show>(), reverted = make<Show>();
    for (const auto& show : {tonight, reverted}) show->fileURL = QUrl::fromLocalFile("/Tonight.hyshow");
    int changes = 0;
    auto own = std::make_unique<OutsideName>("call", tonight, [] {});
    OutsideName other("call", next, [&] { ++changes; });
    EXPECT_TRUE(own->isOurs());
    EXPECT_EQ(other.nameOfHolder(), "Tonight");
    other.take();
    EXPECT_FALSE(own->isOurs());
    own->take();

    tonight->documentIsClosing = true;
    own.reset();
    own = std::make_unique<OutsideName>("call", reverted, [] {});
    EXPECT_TRUE(own->isOurs());
    changes = 0;
    own.reset();
    EXPECT_TRUE(other.isOurs() && spinUntil([&] { return changes > 0; }));
}

TEST(OutsideNames, WhoHasOneIsNotDisturbedByAShowThatIsRevertedAndClosed) {
    const auto tonight = make<Show>(), copy = make<Show>(), reverted = make<Show>();
    for (const auto& show : {copy, reverted}) show->fileURL = QUrl::fromLocalFile("/Copy.hyshow");
    int changes = 0, changesOfPanel = 0;
    const OutsideName guest("guest", tonight, [&] { ++changes; });
    auto panel = std::make_unique<OutsideName>("panel", copy, [] {});
    const OutsideName waiting("panel", tonight, [&] { ++changesOfPanel; });
    for (const auto& show : {copy, reverted}) {
        auto same = std::make_unique<OutsideName>("guest", show, [] {});
        show->documentIsClosing = true;
        same.reset();
    }
    panel.reset();
    EXPECT_TRUE(spinUntil([&] { return changesOfPanel > 0; }));
    EXPECT_EQ(changes, 0);
}

TEST(Fields, RemoteControlWritesOnlyWhatIsAllowed) {
    struct {
        const char* key;
        QVariant value;
        bool isTaken;
    } cases[] = {{"mode", "listener", true}, {"mode", "other", false},  {"mode", 1, false},
                 {"mode", "caller", false},  {"latency", 8000.0, true}, {"latency", 8001, false},
                 {"latency", 19, false},     {"latency", "50", false},  {"latency", qQNaN(), false},
                 {"host", "example", true},  {"host", 5, false},        {"host", {}, false},
                 {"status", "busy", false}};
    for (const auto& [key, value, isTaken] : cases) {
        SCOPED_TRACE(key + (' ' + value.toString().toStdString()));
        const auto link = make<Link>();
        QVariantMap expected, after;
        linkFields.addAPIData(*link, expected);
        if (isTaken) expected[key] = value;
        EXPECT_EQ(linkFields.updateWithAPIData(*link, {{key, value}}).size(), isTaken);
        linkFields.addAPIData(*link, after);
        EXPECT_EQ(after, expected);
    }
}

TEST(Fields, AreStoredAndDescribed) {
    const auto link = make<Link>();
    linkFields.restore(*link, {{"mode", 2}, {"latency", 300}, {"Host", "example"}, {"status", "busy"}});
    QVariantMap stored;
    linkFields.save(*link, stored);
    EXPECT_EQ(stored, (QVariantMap{{"mode", 0}, {"latency", 300}, {"Host", "example"}}));

    const QVariantList described = linkFields.parameterDescriptions(make<Link>().get());
    EXPECT_EQ(described[0].toMap()["default-value"], "caller");
    EXPECT_EQ(described[0].toMap()["type"], "enum");
    EXPECT_EQ(described[1].toMap()["type"], "integer");
    EXPECT_EQ(described[1].toMap()["value-max"], 8000);
    EXPECT_EQ(described[3].toMap()["read-only"], true);
}

struct ShowTest : ::testing::Test {
    const Ref<Show> show = make<Show>();
    HYShowController& controller = *show->showController;
    HYShowSettings& settings = *controller.showSettings;
    QStringList done;
    Block note(const QString& what) {
        return [this, what] { done.append(what); };
    }
    void start() {
        controller.start(note("start"), [this] { controller.stopWithWillStopBlock(note("will stop"), note("stop")); });
    }
};

TEST_F(ShowTest, AFixedScheduleRunsThroughByItself) {
    settings.startOffset = 0.02;
    settings.endOffset = 0.02;
    settings.duration = 0.06;
    const auto token =
        controller.showState.observe(show.get(), [&](HYLiveState now) { done.append(QString::number(int(now))); });
    start();
    ASSERT_TRUE(spinUntil([&] { return done.contains("0"); }));
    EXPECT_EQ(done, (QStringList{"1", "start", "3", "4", "will stop", "stop", "0"}));
}

TEST_F(ShowTest, TheOperatorCutsCountdownAndPostRollShort) {
    settings.startOffset = 1000;
    settings.endOffset = 1000;
    start();
    EXPECT_NEAR(controller.showTimer(), 1001, 60);
    start();
    start();
    EXPECT_EQ(controller.showState(), HYLiveState::Live);
    EXPECT_LT(controller.showTimer(), 60);
    controller.stopWithWillStopBlock(note("will stop"), note("stop"));
    EXPECT_EQ(controller.showState(), HYLiveState::LiveShutdown);
    controller.stopWithWillStopBlock(note("will stop"), note("stop"));
    EXPECT_EQ(done, (QStringList{"start", "will stop", "stop"}));
}

TEST_F(ShowTest, ACancelledCountdownNeverGoesLive) {
    settings.startOffset = 0.01;
    start();
    controller.stopWithWillStopBlock(note("will stop"), note("stop"));
    Queue::main().after(Seconds(0.05), note("later"));
    ASSERT_TRUE(spinUntil([&] { return done.contains("later"); }));
    EXPECT_EQ(done, QStringList{"later"});
    EXPECT_EQ(controller.showState(), HYLiveState::Off);
}

TEST_F(ShowTest, StoredSettingsThatCannotBeAreSkippedOneByOne) {
    QVariantMap expected = settings.dictionaryRepresentation();
    expected.insert({{"height", 7680}, {"duration", -5.0}});
    controller.restoreFromDictionaryRepresentation(
        {{"showSettings", QVariantMap{{"width", 8000},
                                      {"height", 7680},
                                      {"frameRate", MediaTime(0, 25).toDictionary()},
                                      {"audioSampleRate", 0},
                                      {"duration", -5},
                                      {"startOffset", "3"}}},
         {"showMetadata", QVariantMap{{"title", 7}, {"album", "News"}}}});
    EXPECT_EQ(settings.dictionaryRepresentation(), expected);
    EXPECT_EQ(controller.showMetadata->dictionaryRepresentation(), (QVariantMap{{"album", "News"}}));
    EXPECT_EQ(controller.showMetadata->displayShowTitle(), "Untitled");
}

TEST_F(ShowTest, ChangesAreUndoneAndCopiesLeaveNoTrace) {
    const MediaTime rate = settings.frameRate();
    settings.width = 1920;
    settings.frameRate = MediaTime(1001, 60000);
    controller.showMetadata->title = "At Six";
    settings.copy()->width = 640;
    EXPECT_EQ(HYUserDefaults::userDefaultSizeForKey("HYDeviceDefaultFallbackVideoFormat"), QSizeF(1920, 720));
    EXPECT_EQ(show->roundedFPS(), 60);
    show->undoManager()->undo();
    EXPECT_EQ(settings.width(), 1280);
    EXPECT_EQ(settings.frameRate(), rate);
    EXPECT_EQ(controller.showMetadata->title(), "");
    show->undoManager()->redo();
    EXPECT_EQ(controller.showMetadata->title(), "At Six");
}

TEST(RemoteAddresses, NameSourcesWithinTheirShow) {
    EXPECT_EQ(httpUrlForEndpoint(apiEndpointForFilter("42", "S1", "a/b")),
              "http://127.0.0.1:8989/api/v1/documents/42/sources/42-S1/filters/a%2Fb");
    EXPECT_EQ(apiEndpointForLayerVariant("42", "", "V1"), "");
}

} // namespace
