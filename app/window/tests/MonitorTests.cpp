#include "Shows.h"
#include "WindowTest.h"
#include "app/base/uikit/controls/HYTheme.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/outputs/HYWriterOutputDestination.h"
#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/sources/kinds/HYNoneVideoSource.h"
#include "app/window/editors/HYImageParameterView.h"
#include "app/window/monitors/HYRenderPerformanceMonitorWindowController.h"
#include "app/window/monitors/HYSourcesPerformanceMonitorWindowController.h"
#include "app/window/monitors/HYThermalThrottlingObserver.h"
#include "app/window/multiview/HYMultiViewViewController.h"
#include "app/window/multiview/MultiviewLayout.h"
#include "app/window/previews/HYPreviewPanel.h"
#include "app/window/previews/HYPreviewPanelController.h"
#include "platform/testing/Pictures.h"

#include <QTest>
#include <QTreeWidget>

namespace vela::testing {
namespace {

TEST(MultiviewLayout, FindsTheGridWithTheLargestMonitors) {
    const QSizeF video(1920, 1080);
    const struct {
        QSizeF container;
        int count;
        bool exposesFirst;
        QRectF last;
    } cases[] = {{{1600, 900}, 4, false, {800, 450, 800, 450}},
                 {{1200, 900}, 3, false, {0, 337.5, 600, 337.5}},
                 {{1600, 900}, 2, false, {400, 450, 800, 450}}, // of two that are as good, the one with fewer columns
                 {{1600, 900}, 3, true, {-10, -10, 5, 5}},
                 {{320, 900}, 2, true, {0, 180, 320, 180}}};
    for (const auto& [container, count, exposesFirst, last] : cases) {
        const auto frames = MultiviewLayout::automaticFrames(container, video, count, exposesFirst);
        ASSERT_EQ(frames.size(), count);
        EXPECT_EQ(frames.last(), last) << count;
    }
    const MultiviewLayout tall{.dimensions = {1, 2}, .areas = {{0, 0, 1, 1}}};
    EXPECT_EQ(tall.frames({1600, 900}, video).first(), QRectF(400, 450, 800, 450));
}

// Has a picture as soon as it is told the time, as a film has.
struct TimedSource : HYSource {
    using HYSource::HYSource;
    HYSourceCategory category() const override { return HYSourceCategory::Media; }
    HYVideoSourceType type() const override { return HYVideoSourceType::Live; }
    void cycleWithLayerTime(double, double) override {
        QImage picture(160, 90, QImage::Format_RGB32);
        picture.fill(Qt::yellow);
        if (!unfilteredVideoFrame())
            setVideoFrameAndApplyFilter(std::make_shared<NMCoreVideoFrame>(PixelBuffer::fromImage(picture)));
    }
};

struct Monitors : WindowTest {
    static void SetUpTestSuite() {
        WindowTest::SetUpTestSuite();
        HYTheme::sharedTheme().applyToApplication();
    }
    void SetUp() override {
        WindowTest::SetUp();
        show = blank();
        show->showWindows();
    }
    HYMultiViewViewController& multiview() const { return *window().multiViewViewController; }
    HYImageParameterView* well(int position) const {
        return qobject_cast<HYImageParameterView*>(multiview().monitors().value(position));
    }
    void pick(int position, const QString& title) const {
        const auto menu = multiview().contextMenu(position);
        ASSERT_TRUE(menu->itemWithTitle(title)) << qPrintable(title);
        menu->update();
        EXPECT_TRUE(menu->itemWithTitle(title)->perform()) << qPrintable(title);
    }
    bool shows(int position, const QColor& color) const {
        return spinUntil(
            [&] {
                const QImage picture = multiview().monitors()[position]->grab().toImage();
                return picture.pixelColor(picture.width() / 2, picture.height() / 3) == color;
            },
            60000);
    }
};

TEST_F(Monitors, TheMultiviewShowsSwitchesAndRests) {
    const auto red = addPicture(show, "Red", {160, 90}, Qt::red), blue = addPicture(show, "Blue", {160, 90}, Qt::blue);
    const auto spare = addPicture(show, "Spare", {160, 90}, Qt::green);
    const auto switcher = addLayer(*show, "videoswitcher");
    switcher->editSetting()->setSource(red, "hyIn_VideoSourceAImage");
    switcher->editSetting()->setSource(blue, "hyIn_VideoSourceBImage");
    switcher->changeLiveSetting(switcher->editSetting());
    const auto output = show->outputDestinationManager->addOutputDestination(
        *HYOutputDestinationTemplate::forClassName("HYFullscreenOutputDestination"));
    choose("toggleMultiView:");
    ASSERT_TRUE(spinUntil([&] { return multiview().monitors().size() == 4; }));
    EXPECT_TRUE(well(3)->source()->isPlaceholderSource());
    EXPECT_TRUE(spinUntil([&] { return well(3)->source()->name() == "Placeholder C"; }, 60000));
    const auto film = make<TimedSource>(show);
    film->setName("Film");
    show->sourceRepository->insertSource(film);
    multiview().autoLayoutSourceCount = 6;
    for (const auto& [position, title] :
         {std::pair(1, "Red"), {2, "Blue"}, {3, "Spare"}, {4, "Fullscreen"}, {5, "Film"}})
        pick(position, title);
    ASSERT_TRUE(shows(0, Qt::red) && shows(2, Qt::blue) && shows(3, Qt::green) && shows(4, Qt::red));
    EXPECT_TRUE(shows(5, Qt::yellow));

    QTest::mouseClick(well(2), Qt::LeftButton, {}, {well(2)->width() / 2, 10});
    EXPECT_TRUE(shows(0, Qt::blue) && shows(4, Qt::blue));
    EXPECT_TRUE(spinUntil(
        [&] { return blue->tallyState() == HYTallyStateProgram && red->tallyState() != HYTallyStateProgram; }));
    show->outputDestinationManager->removeOutputDestination(output);
    EXPECT_TRUE(spinUntil([&] { return well(4)->source()->identifier() != output->uuid(); }));
    pick(2, "Tally State");
    EXPECT_TRUE(spare->active());
    choose("toggleMultiView:");
    EXPECT_TRUE(spinUntil([&] { return !spare->active(); }));

    QVariantMap state = multiview().dictionaryRepresentationOfVolatileState();
    EXPECT_EQ(state["showTallyStateForSource"].toMap(), (QVariantMap{{blue->identifier(), false}}));
    const auto other = make<HYMultiViewViewController>(show, "Other");
    other->updateWithVolatileState(state);
    EXPECT_EQ(other->dictionaryRepresentationOfVolatileState(), state);
    other->updateWithVolatileState(
        {{"multiviewAutoSourceCount", qint64(1) << 40}, {"multiviewLayoutIndentifier", "gone"}});
    EXPECT_EQ(other->autoLayoutSourceCount(), other->mostMonitors);
    EXPECT_TRUE(other->isAutoLayout());
}

TEST_F(Monitors, AClickWhileNothingIsOnAirDoesNotSwitchTheShowLater) {
    const auto red = addPicture(show, "Red", {160, 90}, Qt::red), blue = addPicture(show, "Blue", {160, 90}, Qt::blue);
    const auto switcher = addLayer(*show, "videoswitcher");
    const auto variant = switcher->editSetting();
    variant->setSource(red, "hyIn_VideoSourceAImage");
    variant->setSource(blue, "hyIn_VideoSourceBImage");
    choose("toggleMultiView:");
    ASSERT_TRUE(spinUntil([&] { return multiview().monitors().size() == 4; }));
    pick(1, "Blue");
    QTest::mouseClick(well(1), Qt::LeftButton, {}, {well(1)->width() / 2, 10});
    switcher->changeLiveSetting(variant);
    ASSERT_TRUE(shows(0, Qt::red));
    EXPECT_FALSE(spinUntil([&] { return variant->valueForInputKey("hyGroup_Switch__Source").toInt() != 0; }, 1000));
}

TEST_F(Monitors, TheMultiviewShowsTheFilmOfAnOutputThatIsStillOff) {
    const auto film = make<TimedSource>(show);
    show->sourceRepository->insertSource(film);
    const auto output =
        std::dynamic_pointer_cast<HYWriterOutputDestination>(show->outputDestinationManager->addOutputDestination(
            *HYOutputDestinationTemplate::forClassName("HYFullscreenOutputDestination")));
    ASSERT_TRUE(output);
    output->videoProvider()->selectVideoSourceWithIdentifier(film->identifier());
    choose("toggleMultiView:");
    ASSERT_TRUE(spinUntil([&] { return multiview().monitors().size() == 4; }));
    pick(1, "Fullscreen");
    EXPECT_TRUE(shows(1, Qt::yellow));
}

TEST_F(Monitors, UndoBringsBackWhatTheMultiviewShowed) {
    const auto red = addPicture(show, "Red", {160, 90}, Qt::red);
    const auto output = show->outputDestinationManager->addOutputDestination(
        *HYOutputDestinationTemplate::forClassName("HYFullscreenOutputDestination"));
    endTurn();
    choose("toggleMultiView:");
    ASSERT_TRUE(spinUntil([&] { return multiview().monitors().size() == 4; }));
    pick(1, "Red");
    pick(2, "Fullscreen");
    const auto shows = [&](int position, const QString& identifier) {
        return spinUntil([&] { return well(position)->source()->identifier() == identifier; });
    };
    show->sourceRepository->removeSource(red);
    endTurn();
    show->outputDestinationManager->removeOutputDestination(output);
    endTurn();
    ASSERT_TRUE(shows(1, HYNoneSourceIdentifier) && shows(2, HYNoneSourceIdentifier));
    show->undoManager()->undo();
    EXPECT_TRUE(shows(2, output->uuid()));
    show->undoManager()->undo();
    EXPECT_TRUE(shows(1, red->identifier()));
}

TEST_F(Monitors, WhatTheMultiviewShowsIsAskedAboutAndGoesIntoTemplates) {
    const auto red = addPicture(show, "Red", {160, 90}, Qt::red);
    show->showWindows();
    ASSERT_TRUE(storeShow(show, url, HYDocument::SaveAs));
    for (int time = 0; time < 3; ++time) { // that only is a way to look at the show
        choose("toggleMultiView:");
        endTurn();
        EXPECT_FALSE(show->hasUnsavedChanges()) << time;
    }
    ASSERT_TRUE(spinUntil([&] { return multiview().monitors().size() == 4; }));
    pick(1, "Red");
    EXPECT_TRUE(show->hasUnsavedChanges());
    const QUrl desk = QUrl::fromLocalFile(folder.filePath("Desk.hytemplate"));
    ASSERT_TRUE(storeTemplate(show, desk, {}));
    ASSERT_TRUE(saves(show));
    EXPECT_FALSE(show->hasUnsavedChanges());

    show = await([&](auto done) { controller.newDocumentWithTemplateURL(desk, {}, done); });
    const QVariantMap state = multiview().dictionaryRepresentationOfVolatileState();
    EXPECT_EQ(state["multiviewSources"].toList().value(1), red->identifier());
}

TEST_F(Monitors, PanelAndMonitorsOpenWithTheShow) {
    for (const char* action : {"showMultiviewPanel:", "showSourcesPerformanceMonitor:"}) choose(action);
    ASSERT_TRUE(storeShow(show, QUrl::fromLocalFile(path), HYDocument::SaveAs));
    show->close();
    reopen();
    EXPECT_EQ(offered("showMultiviewPanel:"), "Hide Multiview Panel");
    EXPECT_EQ(offered("showSourcesPerformanceMonitor:"), "Hide Sources Performance Monitor");
    EXPECT_EQ(offered("showRenderPerformanceMonitor:"), "Show Render Performance Monitor");
}

TEST_F(Monitors, ThatWereMinimizedAreShownByTheSameItem) {
    choose("showMultiviewPanel:");
    choose("showSourcesPerformanceMonitor:");
    QWidget* const opened[]{windows()->multiviewPanelController->previewPanel()->window(),
                            windows()->monitors[DocumentWindows::SourcesMonitor]->window()};
    for (QWidget* each : opened) each->showMinimized();
    EXPECT_EQ(offered("showMultiviewPanel:"), "Show Multiview Panel");
    EXPECT_EQ(offered("showSourcesPerformanceMonitor:"), "Show Sources Performance Monitor");
    choose("showMultiviewPanel:");
    choose("showSourcesPerformanceMonitor:");
    for (const QWidget* each : opened) EXPECT_TRUE(each->isVisible() && !each->isMinimized());
}

// A composition is run in no time, and what it draws is paid for later.
TEST_F(Monitors, TheRenderMonitorNamesTheLayerThatIsSlowToDraw) {
    using Monitor = HYRenderPerformanceMonitorWindowController;
    const auto slow = addLayer(*show, "singlevideo"), off = addLayer(*show, "logo"),
               quick = addLayer(*show, "lowerthirds");
    slow->editSetting()->setSource(addPicture(show, "Large", {3000, 2000}, Qt::blue), "hyIn_VideoSourceAImage");
    slow->editSetting()->setValue(20, "hyGroup_Picture__Rotation");
    for (const auto& layer : {slow, quick}) layer->changeLiveSetting(layer->editSetting());
    choose("showRenderPerformanceMonitor:");
    const auto monitor = std::static_pointer_cast<Monitor>(windows()->monitors[DocumentWindows::RenderMonitor]);
    const auto* rows = monitor->window()->findChild<QTreeWidget*>();
    EXPECT_EQ(rows->topLevelItemCount(), 3);
    monitor->showLiveLayersOnly = true;
    ASSERT_TRUE(spinUntil([&] { return rows->topLevelItemCount() == 2; }, 60000)); // once the picture is there
    const auto time = [&](int row) { return rows->topLevelItem(row)->text(Monitor::RenderTime).chopped(3).toDouble(); };
    EXPECT_TRUE(spinUntil([&] { return time(0) > 0 && time(1) > 3 * time(0); }, 60000)) << time(0) << ' ' << time(1);
    checkPictures(*monitor->window(), "RenderMonitor");
    EXPECT_NEAR(Monitor::referenceTime(33.3, 15, 10), 33.3, 1e-9);
    EXPECT_NEAR(Monitor::referenceTime(33.3, 40, 25), 25, 1e-9);
}

TEST_F(Monitors, TheSourcesMonitorFollowsTheSources) {
    using Monitor = HYSourcesPerformanceMonitorWindowController;
    fillNewsShow(show);
    const auto idle = addPicture(show, "Idle", {64, 36}, Qt::red);
    choose("showSourcesPerformanceMonitor:");
    const auto monitor = std::static_pointer_cast<Monitor>(windows()->monitors[DocumentWindows::SourcesMonitor]);
    const auto* rows = monitor->window()->findChild<QTreeWidget*>();
    const auto row = [&](const QString& name) {
        return rows->findItems(name, Qt::MatchRecursive | Qt::MatchExactly).value(0);
    };
    ASSERT_TRUE(
        spinUntil([&] { return row("Studio") && row("Studio")->text(Monitor::SourceState) == "Program"; }, 60000));
    EXPECT_TRUE(row("Studio")->text(Monitor::VideoSize).contains("160") && row("Idle"));
    checkPictures(*monitor->window(), "SourcesMonitor");
    monitor->showOnlyLiveSources = true;
    EXPECT_TRUE(row("Studio") && !row("Idle"));
}

TEST(Thermal, TheHottestZoneCounts) {
    using enum HYThermalThrottlingObserver::State;
    const QTemporaryDir folder;
    const auto write = [&](const QString& name, const QByteArray& text) {
        QDir(folder.path()).mkpath(name.section('/', 0, 0));
        QFile file(folder.filePath(name));
        ASSERT_TRUE(file.open(QFile::WriteOnly) && file.write(text + '\n'));
    };
    for (const auto& [name, text] : {std::pair("0_type", "passive"),
                                     {"0_temp", "90000"},
                                     {"1_type", "critical"},
                                     {"1_temp", "105000"},
                                     {"2_type", "passive"},
                                     {"2_temp", "0"}})
        write(QString("thermal_zone0/trip_point_") + name, text);
    write("thermal_zone1/temp", "30000");
    for (const auto& [degrees, state] : {std::pair(50, Nominal), {85, Fair}, {90, Serious}, {101, Critical}}) {
        write("thermal_zone0/temp", QByteArray::number(degrees * 1000));
        EXPECT_EQ(HYThermalThrottlingObserver::stateOfZones(folder.path()), state) << degrees;
    }
}

} // namespace
} // namespace vela::testing
