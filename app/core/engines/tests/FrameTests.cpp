#include "Stage.h"
#include "app/core/layers/templates/HYLayerTemplateRepository.h"
#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/show/HYShowController.h"
#include "app/core/sources/base/AwaitedSource.h"
#include "app/core/sources/base/SourceFilters.h"
#include "platform/composition/StoredPictures.h"
#include "platform/frames/PictureMemory.h"
#include "platform/graphics/Sampler.h"
#include "platform/testing/Testing.h"

#include <QBuffer>
#include <gtest/gtest.h>

using namespace vela;
using namespace vela::testing;

namespace {

struct Frame : ::testing::Test, Stage {
    void startEngines() {
        program->adjustFrameRate({1, 100});
        program->startRendering();
        preview->startRendering();
    }
};
using Preview = Frame;

const QString videoA = "hyIn_VideoSourceAImage", below = HYProtocolInputCompositedLayersImage;

QByteArray photoOf(const QSize& size) {
    QBuffer file;
    file.open(QIODevice::WriteOnly);
    EXPECT_TRUE(QImage(size, QImage::Format_RGB32).save(&file, "JPEG"));
    return file.data();
}

} // namespace

TEST_F(Frame, LiveLayersLieOverEachOtherAndWarmUpsStayUnseen) {
    EXPECT_EQ(colorOf(frame()).alpha(), 0);
    const auto lower = addLiveLayer({{{}, "boolean", HYProtocolOutputOpaque, true}}, "#ff0000");
    const auto upper =
        addLayer({watched(HYProtocolInputObscured), {{}, "boolean", HYProtocolOutputOpaque, true}}, "#0000ff");
    EXPECT_EQ(colorOf(frame()), QColor(Qt::red));
    EXPECT_EQ(seen(upper, HYProtocolInputObscured), true);
    EXPECT_GT(lower->drawingDuration(), 0u);
    EXPECT_GT(lower->renderTimes.timeRequiredToRender(), lower->drawingDuration());

    upper->changeLiveSetting(upper->editSetting());
    EXPECT_EQ(colorOf(frame()), QColor(Qt::blue));
    EXPECT_EQ(seen(upper, HYProtocolInputObscured), false);
    frame();
    EXPECT_TRUE(lower->isObscured());
    EXPECT_FALSE(upper->isObscured());

    upper->shutdownForced(true);
    EXPECT_EQ(colorOf(frame()), QColor(Qt::red));
    EXPECT_FALSE(lower->isObscured());
}

TEST_F(Frame, ALargePictureInACompositionHoldsUpNoFrame) {
    addLiveLayer({}, "#0000ff");
    const auto layer = show->layers->insertLayerTemplate(layerTemplate({}, "#ff0000", photoOf({4000, 3000})), 0);
    layer->changeLiveSetting(layer->editSetting());
    int framesBefore = 0; // none if the program decodes it
    EXPECT_TRUE(spinUntil([&] {
        if (colorOf(frame()) == QColor(Qt::red)) return true;
        ++framesBefore;
        return false;
    }));
    EXPECT_GT(framesBefore, 0);

    const auto picture = decodedPicture(storedPictures(layer->composition()).value(0));
    const int before = MemoryShelf::common()->alive();
    EXPECT_TRUE(reduced(picture, 3, 3));
    EXPECT_EQ(MemoryShelf::common()->alive(), before) << "the smaller ones are there, too";
}

TEST_F(Frame, ALayerThatIsAskedForWaitsForNoPicturesOfOthers) {
    const QByteArray large = photoOf({3000, 2000});
    Ref<HYVideoLayer> last;
    for (int i = 0; i < 12; ++i) last = show->layers->insertLayerTemplate(layerTemplate({}, "#0000ff", large), 0);
    const auto asked = show->layers->insertLayerTemplate(layerTemplate({}, "#ff0000", photoOf({8, 8})), 0);
    asked->changeLiveSetting(asked->editSetting());
    EXPECT_TRUE(spinUntil([&] { return colorOf(frame()) == QColor(Qt::red); }, 60000));
    EXPECT_FALSE(last->isCompositionInitialized);
    EXPECT_TRUE(spinUntil([&] { return frame(), last->isCompositionInitialized.load(); }, 60000));
}

// A playlist opens its film only when it is asked. Nobody may wait for another to do so, or its name would go on air.
TEST_F(Frame, AllSourcesBringTheirPicturesWhileThoseOfACompositionAreDecoded) {
    struct Film : HYSource, FirstPictureOnDemand {
        using HYSource::HYSource;
        HYSourceCategory category() const override { return {}; }
        bool bringFirstPicture() override {
            wasAsked = true;
            return false;
        }
        void holdFirstPicture(bool) override {}
        bool holdsFirstPicture() const override { return false; }
        bool wasAsked = false;
    };
    std::vector<Ref<Film>> films;
    {
        const LiveSwitches::Together oneFrame(*show->layers);
        for (const char* photo : {"a photo", ""}) {
            const auto film = films.emplace_back(make<Film>(show));
            show->sourceRepository->insertSource(film);
            const auto layer =
                show->layers->insertLayerTemplate(layerTemplate({{videoA, "image"}}, "#ff0000", photo), 0);
            layer->editSetting()->setSource(film, videoA);
            layer->changeLiveSetting(layer->editSetting());
        }
    }
    for (const auto& film : films) EXPECT_TRUE(film->wasAsked);
    for (const auto& layer : show->layers->layers()) layer->shutdownForced(true);
}

TEST_F(Frame, ThePictureBelowReachesOnlyThoseWhoAsk) {
    const auto lowest = addLiveLayer({watched(below, "image")}, "#ff0000");
    const auto asking = addLiveLayer({watched(below, "image")}, "#00ff00");
    const auto declining =
        addLiveLayer({watched(below, "image"), {{}, "boolean", HYProtocolOutputUseCompositedLayersImage, false}});
    EXPECT_EQ(colorOf(frame()), QColor(Qt::green));
    const auto given = [](const Ref<HYVideoLayer>& layer) { return seen(layer, below).value<Image>(); };
    EXPECT_EQ(given(lowest).size(), QSizeF(64, 36));
    EXPECT_EQ(colorOf(given(lowest)).alpha(), 0);
    EXPECT_EQ(colorOf(given(asking)), QColor(Qt::red));
    EXPECT_FALSE(given(declining));
}

TEST_F(Frame, SharedValuesTravelUpwardWithinAFrame) {
    const QString input = "hyIn_Shared_score", output = "hyOut_Shared_score";
    const auto under = addLiveLayer({watched(input, "number")});
    addLiveLayer({{{}, "number", output, 3}});
    const auto between = addLiveLayer({watched(input, "number"), {{}, "number", output, 7}});
    const auto over = addLiveLayer({watched(input, "number")});
    frame();
    EXPECT_EQ(seen(under, input), 0);
    EXPECT_EQ(seen(between, input), 3);
    EXPECT_EQ(seen(over, input), 7);
}

TEST_F(Frame, ResetAndSwitchAreOnForOneFrame) {
    const QString reset = HYProtocolInputReset, change = HYProtocolInputSwitch;
    const auto knowing = addLiveLayer({watched(reset), watched(change), {"text", "string"}});
    const auto plain = addLiveLayer({watched(reset), {"text", "string"}});
    const auto flags = [&] {
        frame();
        return QVariantList{seen(knowing, reset), seen(knowing, change), seen(plain, reset)};
    };
    EXPECT_EQ(flags()[0], true);
    EXPECT_EQ(flags(), QVariantList({false, false, false}));
    for (const auto& layer : {knowing, plain}) layer->changeLiveSetting(layer->addSetting());
    EXPECT_EQ(flags(), QVariantList({false, true, true}));
    EXPECT_EQ(flags(), QVariantList({false, false, false}));
}

TEST_F(Frame, ALayerGoesOffWhenItsCompositionIsDone) {
    const auto plain = addLiveLayer({});
    const auto animated = addLiveLayer({watched(HYProtocolInputOnAir), {"finish", "boolean", HYProtocolOutputDone}});
    frame();
    EXPECT_EQ(seen(animated, HYProtocolInputOnAir), true);
    for (const auto& layer : {plain, animated}) layer->shutdownForced(false);
    frame();
    EXPECT_TRUE(spinUntil([&] { return plain->liveState() == HYLiveState::Off; }));
    EXPECT_EQ(animated->liveState(), HYLiveState::LiveShutdown);
    EXPECT_EQ(seen(animated, HYProtocolInputOnAir), false);
    animated->setValue(true, "finish");
    frame();
    EXPECT_TRUE(spinUntil([&] { return animated->liveState() == HYLiveState::Off; }));
}

TEST_F(Frame, EventsWaitForALiveLayerAndMovementsCollapse) {
    const QString shift = HYProtocolInputKeyboardModifierShift;
    program->storeEvent("first", {{"n", 1}});
    program->storeEvent("second");
    for (unsigned flags : {0u, unsigned(RendererEvent::Shift)})
        program->pushEvent({.type = RendererEvent::MouseMoved, .modifierFlags = flags}, {1, 1}, {2, 2});
    program->pushEvent({.type = 22, .modifierFlags = RendererEvent::Shift}, {1, 1}, {2, 2});
    frame();
    const auto layer = addLiveLayer({watched(HYProtocolInputEvents, "structure"), watched(shift)});
    frame();
    EXPECT_EQ(seen(layer, HYProtocolInputEvents).toList(),
              QVariantList({QVariantMap{{"id", "first"}, {"n", 1}}, QVariantMap{{"id", "second"}}}));
    EXPECT_EQ(seen(layer, shift), true);
    frame();
    EXPECT_TRUE(seen(layer, HYProtocolInputEvents).toList().isEmpty());
    EXPECT_EQ(seen(layer, shift), false);
}

TEST_F(Frame, ManyEventsAreSpreadOverFrames) {
    const auto layer = addLiveLayer({watched(HYProtocolInputEvents, "structure")});
    for (int n = 0; n < 100; ++n) program->storeEvent("comment", {{"n", n}});
    QList<int> heard, counts;
    do {
        frame();
        const QVariantList events = seen(layer, HYProtocolInputEvents).toList();
        for (const QVariant& event : events) heard.append(event.toMap()["n"].toInt());
        counts.append(int(events.size()));
    } while (counts.last() > 0);
    EXPECT_EQ(counts, QList({64, 36, 0}));
    EXPECT_TRUE(heard.size() == 100 && std::ranges::is_sorted(heard));
}

TEST_F(Frame, TallyTellsHowEachSourceIsUsed) {
    const QString sound = "music_TypeAudio", videoB = "hyIn_VideoSourceBImage";
    const auto layer = addLayer(
        {{videoA, "image"}, {videoB, "image"}, {sound, "image"}, {{}, "number", "hyOut_" + videoB + "TallyState", 20}});
    const QList<Ref<HYSource>> sources{addSource(), addSource(), addSource(), addSource()};
    const auto setting = layer->editSetting();
    setting->setSource(sources[0], videoA);
    setting->setSource(sources[1], videoB);
    setting->setSource(sources[2], sound);
    const auto become = [&](const QList<unsigned>& wanted) {
        return spinUntil([&] {
            frame();
            return std::ranges::equal(sources, wanted, {}, [](auto& source) { return source->tallyState(); });
        });
    };
    EXPECT_TRUE(become({10, 10, 10, 0}));
    layer->changeLiveSetting(setting);
    EXPECT_TRUE(become({40, 20, 10, 0}));
    setting->setSource(sources[3], videoA);
    EXPECT_TRUE(become({0, 20, 10, 40}));
    layer->shutdownForced(true);
    EXPECT_TRUE(become({0, 10, 10, 10}));
}

TEST_F(Frame, ACameraWithinAnotherSourceIsOnAirWithIt) {
    struct Camera : HYSource {
        using HYSource::HYSource;
        HYSourceCategory category() const override { return {}; }
        HYVideoSourceType type() const override { return HYVideoSourceType::Live; }
        bool hasVideo() const override { return false; } // nobody waits for its picture
    };
    const auto camera = make<Camera>(show);
    show->sourceRepository->insertSource(camera);
    const auto studio = addSource();
    const auto filter = make<HYFilter>(compositionOf({{CompositionInputImageKey, "image"}, {videoA, "image"}}));
    studio->filterChain().addFilter(filter, 0);
    filter->setSource(camera, videoA);
    const auto layer = addLayer({{videoA, "image"}});
    layer->editSetting()->setSource(studio, videoA);
    const auto becomes = [&](HYTallyState state) {
        return spinUntil([&] { return frame(), camera->tallyState() == state; });
    };
    layer->changeLiveSetting(layer->editSetting());
    EXPECT_TRUE(becomes(HYTallyStateProgram));
    layer->shutdownForced(true);
    EXPECT_TRUE(becomes(HYTallyStateOff));
}

// As when a film that is over in one layer is behind a switcher's "Take" in another.
TEST_F(Frame, AFilmOnAirHearsWhenItIsTakenInAFurtherPlace) {
    struct Film : HYSource, FirstPictureOnDemand {
        using HYSource::HYSource;
        HYSourceCategory category() const override { return {}; }
        bool bringFirstPicture() override { return true; }
        void holdFirstPicture(bool) override {}
        bool holdsFirstPicture() const override { return false; }
        void wasTaken() override { ++takes; }
        int takes = 0;
    };
    const auto film = make<Film>(show);
    show->sourceRepository->insertSource(film);
    const auto layer = addLayer({{videoA, "image"}});
    const auto switcher = addLayer({{videoA, "image"}, {"tally", "number", "hyOut_" + videoA + "TallyState", 10}});
    for (const auto& each : {switcher, layer}) {
        each->editSetting()->setSource(film, videoA);
        each->changeLiveSetting(each->editSetting());
        ASSERT_TRUE(spinUntil([&] { return each->liveState() == HYLiveState::Live; }));
        frame();
        EXPECT_EQ(film->takes, each == layer ? 1 : 0);
    }
    const std::pair<int, int> cases[] = {{40, 2}, {40, 2}, {10, 2}, {40, 3}};
    for (const auto& [tally, takes] : cases) {
        switcher->setValue(tally, "tally");
        frame();
        EXPECT_EQ(film->takes, takes);
    }
}

TEST(ShowControl, AHeldWishStartsTheShowOnceButNotByItsBeingOpened) {
    struct CountingShow : Show {
        void startShow() override {
            ++starts;
            showController->showState = HYLiveState::Preview;
        }
        int starts = 0;
    };
    const auto show = make<CountingShow>();
    Stage stage(show);
    const auto startsAfterSomeFrames = [&] {
        for (int round = 0; round < 3; ++round) {
            for (int i = 0; i < 3; ++i) stage.frame();
            bool isServed = false;
            Queue::main().async([&] { isServed = true; });
            EXPECT_TRUE(spinUntil([&] { return isServed; }));
        }
        return show->starts;
    };
    const auto layer = stage.addLayer({{{}, "boolean", HYProtocolOutputStartShow, true}});
    layer->layerTemplate()->isFromDocument = true;
    auto& templates = HYLayerTemplateRepository::sharedLayerTemplateRepository();
    ASSERT_TRUE(templates.addTemplate(layer->layerTemplate()));
    QVariantMap stored = layer->dictionaryRepresentation();
    stored["liveSetting"] = layer->editSetting()->identifier();
    stored.remove("identifier");
    show->layers->loadLayersFromArray({stored});
    templates.removeTemplate(layer->layerTemplate());
    ASSERT_EQ(show->layers->layers().last()->liveState(), HYLiveState::Live);
    EXPECT_EQ(startsAfterSomeFrames(), 0);
    layer->changeLiveSetting(layer->editSetting());
    EXPECT_EQ(startsAfterSomeFrames(), 1);
}

TEST_F(Preview, ShowsTheSelectedVariantOverWhatLiesBelow) {
    addLiveLayer({{{}, "number", "hyOut_Shared_score", 3}}, "#ff0000");
    const auto layer = addLayer({watched(below, "image"),
                                 watched("hyIn_Shared_score", "number"),
                                 watched(HYProtocolInputPreviewMode),
                                 {videoA, "image"}},
                                "#0000ff");
    const auto setting = layer->editSetting();
    const auto source = addSource();
    setting->setSource(source, videoA);
    startEngines();
    const auto colorBelow = [&] { return colorOf(seen(setting, below).value<Image>()); };
    ASSERT_TRUE(spinUntil([&] { return seen(setting, "hyIn_Shared_score") == 3 && preview->latestFrame(); }, 20000));
    EXPECT_EQ(colorOf(preview->latestFrame()), QColor(Qt::blue));
    EXPECT_EQ(colorOf(program->latestFrame()), QColor(Qt::red));
    EXPECT_EQ(seen(setting, HYProtocolInputPreviewMode), true);
    EXPECT_EQ(colorBelow().alpha(), 255); // the placeholder
    EXPECT_NE(colorBelow(), QColor(Qt::red));
    EXPECT_TRUE(spinUntil([&] { return source->tallyState() == HYTallyStatePreview; }));
    preview->unpauseRendering();
    preview->pauseRenderingWaitUntilPaused(true, 20);
    EXPECT_TRUE(spinUntil([&] { return source->tallyState() == HYTallyStateInUse; })) << "its column is folded";
    preview->unpauseRendering();

    layer->changeLiveSetting(setting);
    EXPECT_TRUE(spinUntil([&] { return colorBelow() == QColor(Qt::red); }));
    layer->shutdownForced(true);
    EXPECT_TRUE(spinUntil([&] { return colorBelow() != QColor(Qt::red); }));
    preview->switchPreview(nullptr);
    EXPECT_TRUE(spinUntil([&] { return source->tallyState() == HYTallyStateInUse && !setting->isSettingPreviewed(); }));
}

TEST_F(Preview, ASignalIsOnInOneRenderOfEach) {
    const QString signal = "go_TypeSignal";
    const auto layer = addLiveLayer({watched(signal)});
    const auto setting = layer->editSetting();
    startEngines();
    ASSERT_TRUE(spinUntil([&] { return preview->latestFrame() && program->latestFrame(); }, 20000));
    const auto changes = std::make_shared<std::array<std::atomic<int>, 2>>();
    std::vector<Token> tokens;
    for (const Ref<HYRenderer>& renderer : {Ref<HYRenderer>(layer), Ref<HYRenderer>(setting)})
        tokens.push_back(renderer->observe("patchProxy.seen_" + signal, New,
                                           [changes, i = tokens.size()](const Change&) { ++(*changes)[i]; }));
    setting->scheduleSignalForInputKey(signal);
    EXPECT_TRUE(spinUntil([&] { return (*changes)[0] == 2 && (*changes)[1] == 2; })); // on, and off again
}

TEST_F(Preview, DrawsNothingThatNobodySees) {
    preview->removeDelegate(viewer.get());
    const auto setting = addLayer({watched(HYProtocolInputPreviewMode)}, "#0000ff")->editSetting();
    startEngines();
    EXPECT_TRUE(spinUntil([&] { return seen(setting, HYProtocolInputPreviewMode) == true; }, 20000));
    EXPECT_FALSE(preview->latestFrame());
    preview->addDelegate(viewer);
    EXPECT_TRUE(spinUntil([&] { return colorOf(preview->latestFrame()) == QColor(Qt::blue); }, 20000));
}

TEST_F(Preview, IsDrawnAsLargeAsItIsSeen) {
    struct View : HYRenderingEngineDelegate {
        explicit View(QSize size) : size(size) {}
        std::optional<QSize> room() const override { return size; }
        const QSize size;
    };
    preview->removeDelegate(viewer.get());
    addLayer({}, "#0000ff");
    startEngines(); // 64 × 36
    const auto hidden = std::make_shared<View>(QSize());
    preview->addDelegate(hidden);
    for (const auto& [room, drawn] : {std::pair(QSize(64, 64), QSize(64, 36)),
                                      {{33, 99}, {64, 36}},
                                      {{99, 18}, {32, 18}},
                                      {{20, 10}, {32, 18}},
                                      {{3, 3}, {16, 9}}}) {
        const auto view = std::make_shared<View>(room);
        preview->addDelegate(view);
        EXPECT_TRUE(spinUntil([&] { return preview->latestFrame() && preview->latestFrame()->size() == drawn; }, 20000))
            << room.width();
        EXPECT_EQ(colorOf(preview->latestFrame()), QColor(Qt::blue));
    }
}

TEST_F(Preview, PausesWhenItsLastViewerGoesAndStillNamesVariants) {
    addLayer({}, "#0000ff");
    startEngines();
    const auto drawsAgain = [&] {
        return spinUntil([&, before = preview->latestFrame()] { return preview->latestFrame() != before; }, 20000);
    };
    preview->unpauseRendering();
    preview->unpauseRendering();
    preview->pauseRenderingWaitUntilPaused(true, 20);
    EXPECT_TRUE(drawsAgain());
    preview->pauseRenderingWaitUntilPaused(true, 20);
    const auto last = preview->latestFrame();

    const auto named = addLayer({{{}, "string", HYProtocolOutputSettingName, "Anna"}});
    EXPECT_TRUE(spinUntil([&] { return named->editSetting()->name() == "Anna"; }));
    EXPECT_EQ(preview->latestFrame(), last);
    preview->unpauseRendering();
    EXPECT_TRUE(drawsAgain());
}
