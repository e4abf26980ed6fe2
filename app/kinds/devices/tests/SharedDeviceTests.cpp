#include "DevicesTest.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/show/HYShowController.h"
#include "app/core/show/HYShowSettings.h"

namespace vela::testing {
namespace {

// Is on air when its state says so.
class AirOutput : public HYOutputDestination {
public:
    using HYOutputDestination::HYOutputDestination;

private:
    Ref<HYOutputDestinationSettings> makeSettings() override { return make<HYOutputDestinationSettings>(context()); }
    void beginRun(bool, const Done& begun) override { begun({}); }
    void endRun(const Error&, bool, const Done& ended) override { ended({}); }
};

const bool added = addOutputKind<AirOutput>(
    {.representedType = "AirOutput", .typeIdentifier = "test.air", .typeDescription = "Air", .settingsKey = "air"});

// One of the open shows, with one source that has the camera.
struct OpenShow {
    const Ref<Show> show = make<Show>();
    Ref<HYDeviceVideoSource> source;
    QVariantMap choice; // before another was taken

    OpenShow() {
        show->audioMixer = make<HYAudioGraph>(HYAudioGraph::Context{.layersController = make<ListController>()});
        show->sourceRepository = make<HYSourceRepository>(show);
        show->outputDestinationManager = make<HYOutputDestinationManager>(make<HYOutputDestinationContext>(show));
        UndoDisabled disabled(show->undo);
        show->outputDestinationManager->addOutputDestination(
            *HYOutputDestinationTemplate::forTypeIdentifier("test.air"));
    }
    ~OpenShow() {
        show->outputDestinationManager->cleanup();
        show->sourceRepository->cleanup();
        show->audioMixer->cleanup();
    }
    void setOnAir(bool isOnAir) const {
        source->updateTallyState(isOnAir ? HYTallyStateProgram : HYTallyStateOff, show.get());
        show->outputDestinationManager->toArray().first()->liveState = isOnAir ? HYLiveState::Live : HYLiveState::Off;
        isOnAir ? source->activateForRenderingTarget(HYRenderingTargetProgram)
                : source->deactivateForRenderingTarget(HYRenderingTargetProgram);
    }
    // With what its file has for the camera's exposure; without a mode the camera is chosen anew.
    void open(const QString& mode) {
        UndoDisabled disabled(show->undo);
        source = make<HYDeviceVideoSource>(show);
        if (mode.isEmpty()) {
            source->chooseDevicesOfType(HYDeviceType::Any);
        } else {
            const QVariantMap settings{{"exposureMode", modes.indexOf(mode)}};
            EXPECT_TRUE(source->setupWithProperties(
                {{"identifier", source->identifier()},
                 {"videoDevice", QVariantMap{{"uniqueID", "cam"}, {"settings", settings}}}}));
        }
        show->sourceRepository->insertSource(source);
    }
    void perform(const QString& verb, const QString& mode) {
        if (verb == "opens") open(mode);
        if (verb == "reads") { // with a live layer
            show->documentIsOpening = true;
            open(mode);
            source->activateForRenderingTarget(HYRenderingTargetProgram);
        }
        if (verb == "runs") show->documentIsOpening = false;
        if (verb == "sets") source->updateWithAPIData({{"exposure-mode", mode}});
        if (verb == "shows") source->activateForRenderingTarget(HYRenderingTargetPreview);
        if (verb == "hides") source->deactivateForRenderingTarget(HYRenderingTargetPreview);
        if (verb == "airs") setOnAir(true);
        if (verb == "ends") setOnAir(false);
        if (verb == "closes") show->sourceRepository->cleanup();
        if (verb == "errs") {
            choice = source->videoDeviceChoice;
            source->videoDeviceChoice = QVariantMap();
        }
        if (verb == "undoes") source->videoDeviceChoice = choice;
    }
    std::string saved() const {
        if (!source || source->isCleanedUp()) return "-";
        const QVariantMap device = source->dictionaryRepresentation()["videoDevice"].toMap();
        return modes.value(device["settings"].toMap().value("exposureMode", -1).toInt(), "none").toStdString();
    }
    static inline const QStringList modes{"locked", "auto", "continuous-auto"};
};

// Nothing but a hand changes a camera while anybody sees it, and each show saves its own settings.
TEST_F(DevicesTest, EachShowKeepsItsSettingsOfACamera) {
    const struct {
        const char *what, *steps, *camera, *savedByA, *savedByB;
    } cases[] = {
        {"chosen", "A opens", "continuous-auto", "continuous-auto", "-"},
        {"opened", "A opens locked", "locked", "locked", "-"},
        {"a second show is opened", "A opens locked, B opens auto", "locked", "locked", "auto"},
        {"set", "A opens locked, B opens auto, A sets continuous-auto", "continuous-auto", "continuous-auto", "auto"},
        {"set in the second", "A opens locked, B opens auto, B sets continuous-auto", "continuous-auto", "locked",
         "continuous-auto"},
        {"shown by the second", "A opens locked, B opens auto, B shows", "auto", "locked", "auto"},
        {"shown by the first again", "A opens locked, B opens auto, B shows, B hides, A shows", "locked", "locked",
         "auto"},
        {"shown by both", "A opens locked, B opens auto, A shows, B shows", "locked", "locked", "auto"},
        {"on air", "A opens locked, A airs, B opens auto, B shows, B sets continuous-auto, B closes", "locked",
         "locked", "-"},
        {"corrected on air", "A opens locked, B opens auto, B airs, B sets continuous-auto", "continuous-auto",
         "locked", "continuous-auto"},
        {"the first is closed", "A opens locked, B opens auto, A closes", "auto", "-", "auto"},
        {"the first has chosen it today, and is closed", "A opens, A sets locked, B opens auto, A closes", "auto", "-",
         "auto"},
        {"the first is closed on air", "A opens locked, B opens auto, A shows, B airs, A closes", "locked", "-",
         "auto"},
        {"and it is corrected", "A opens locked, B opens auto, A shows, B airs, A closes, B sets continuous-auto",
         "continuous-auto", "-", "continuous-auto"},
        {"and it starts anew", "A opens locked, B opens auto, A shows, B airs, A closes, B ends, B airs", "auto", "-",
         "auto"},
        {"another camera was chosen, and undone", "A opens locked, A sets auto, A errs, A undoes", "auto", "auto", "-"},
        {"reverted", "A opens locked, A sets auto, B opens locked, A closes", "locked", "-", "locked"},
        {"reverted while it is shown", "A opens locked, A shows, A sets auto, B reads locked, A closes, B runs",
         "locked", "-", "locked"},
        {"chosen by the second", "A opens locked, B opens", "locked", "locked", "locked"},
    };
    for (const auto& [what, steps, camera, savedByA, savedByB] : cases) {
        SCOPED_TRACE(what);
        UserDefaults::standard().remove("HYDeviceDefaults");
        const auto plugged =
            cameras->plugIn({.identity = {.uniqueID = "cam", .modelID = "cam", .localizedName = "cam"},
                             .modes = {{CameraControl::Exposure, {ModeLocked, ModeAuto, ModeContinuousAuto}}}});
        relaunch();
        const auto device = registry->deviceWithIdentifier("cam");
        OpenShow a, b;
        for (const QString& step : QString(steps).split(", ")) {
            (step.startsWith(u'A') ? a : b).perform(step.section(' ', 1, 1), step.section(' ', 2));
            device->startDeviceIfNecessary(); // waits for its queue
        }
        EXPECT_EQ(OpenShow::modes.value(plugged->exposureMode()).toStdString(), camera);
        EXPECT_EQ(a.saved(), savedByA);
        EXPECT_EQ(b.saved(), savedByB);
        cameras->unplug(plugged);
    }
}

// Neither of them is on air yet.
TEST_F(DevicesTest, AShowThatIsOpenedMakesNoCameraSmallerThatAnotherShows) {
    const auto camera = plugCamera("cam");
    OpenShow a, b;
    const auto sizeAfter = [&](const OpenShow& open, QSize size) {
        open.show->showController->showSettings->width = size.width();
        open.show->showController->showSettings->height = size.height();
        NotificationCenter::shared().post(HYDocumentVideoSizeDidChangeNotification, open.show.get());
        return camera->activeFormat().dimensions;
    };
    a.perform("opens", "auto");
    a.perform("shows", {});
    EXPECT_EQ(sizeAfter(a, {640, 360}), QSize(640, 360));
    b.perform("reads", "auto");
    EXPECT_EQ(sizeAfter(b, {320, 240}), QSize(640, 360));
    EXPECT_EQ(sizeAfter(b, {360, 640}), QSize(640, 360));
    EXPECT_EQ(sizeAfter(b, {608, 1080}), QSize(1280, 720)) << "an upright one needs more than its width";
    EXPECT_EQ(sizeAfter(b, {1280, 720}), QSize(1280, 720)) << "it may be the one that stays";
    b.perform("runs", {});
    EXPECT_EQ(sizeAfter(b, {320, 240}), QSize(320, 240)) << "a hand may set it";
}

} // namespace
} // namespace vela::testing
