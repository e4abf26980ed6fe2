#include "app/core/engines/tests/Stage.h"
#include "app/window/previews/HYLayerPreviewPanelController.h"
#include "app/window/previews/HYPreviewPanel.h"
#include "app/window/previews/HYProgramPreviewPanelController.h"
#include "app/window/previews/HYRenderingEngineView.h"
#include "platform/data/Values.h"
#include "platform/testing/Testing.h"

#include <QGuiApplication>
#include <QScreen>
#include <QTest>
#include <gtest/gtest.h>

using namespace vela;
using namespace vela::testing;

namespace {

class HandEngine : public HYRenderingEngine {
public:
    using HYRenderingEngine::notifyDelegatesWithFrame;
    using HYRenderingEngine::popEvent;
    void pauseRenderingWaitUntilPaused(bool, double) override { ++pauses; }
    void unpauseRendering() override { --pauses; }
    int pauses = 0;
};

// Of that colour on the left, transparent on the right.
PixelBufferRef halfPicture(const QColor& color) {
    QImage image(320, 160, QImage::Format_ARGB32_Premultiplied);
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x) image.setPixelColor(x, y, x < 160 ? color : Qt::transparent);
    return PixelBuffer::fromImage(image);
}

struct EngineView : ::testing::Test {
    EngineView() {
        view.resize(200, 200);
        view.updateRenderingEngine(engine);
        view.show();
    }
    QColor at(int x, int y) { return view.grab().toImage().pixelColor(x, y); }
    const Ref<HandEngine> engine = make<HandEngine>();
    HYRenderingEngineView view;
};

} // namespace

TEST_F(EngineView, ShowsTheLastOfABurstBetweenBars) {
    EXPECT_EQ(HYRenderingEngineView::viewport({1920, 1080}, {1000, 1000}), QRect(0, 218, 1000, 562));
    const auto red = halfPicture(Qt::red);
    for (int i = 0; i < 50; ++i) engine->notifyDelegatesWithFrame(red, {});
    engine->notifyDelegatesWithFrame(halfPicture(Qt::green), "pointingHand");
    ASSERT_TRUE(spinUntil([&] { return at(20, 100) == Qt::green && view.cursor() == Qt::PointingHandCursor; }));
    EXPECT_EQ(at(20, 45), QColor(Qt::black));
    EXPECT_EQ(at(180, 100), QColor(Qt::black));

    view.setBackgroundStyle(HYRenderingEngineView::BackgroundStyle::Checkerboard);
    view.setOutputMirrored(true);
    ASSERT_TRUE(spinUntil([&] { return at(180, 100) == Qt::green; }));
    EXPECT_NE(at(20, 100), at(28, 100));
    view.setDrawProgramOutIndicator(true);
    EXPECT_NEAR(at(180, 52).red(), 102, 1);
}

TEST_F(EngineView, HearsOfEachPictureOnceAndMissesNoneWhileItIsHidden) {
    struct Counter : HYRenderingEngineDelegate {
        void didRenderFrame(HYRenderingEngine&, const PixelBufferRef&) override { ++pictures; }
        std::atomic<int> pictures = 0;
    };
    const auto first = std::make_shared<Counter>(), later = std::make_shared<Counter>();
    const auto red = halfPicture(Qt::red), green = halfPicture(Qt::green);
    engine->addDelegate(first);
    for (int i = 0; i < 3; ++i) engine->notifyDelegatesWithFrame(red, {});
    ASSERT_TRUE(spinUntil([&] { return at(20, 100) == Qt::red; }));
    view.hide();
    engine->addDelegate(later);
    engine->notifyDelegatesWithFrame(red, {});
    engine->notifyDelegatesWithFrame(green, {});
    EXPECT_TRUE(spinUntil([&] { return later->pictures == 2; }));
    EXPECT_EQ(first->pictures, 3);
    view.show();
    EXPECT_TRUE(spinUntil([&] { return at(20, 100) == Qt::green; }));
}

TEST_F(EngineView, HandsOnClicksAcrossThePictureAndKeys) {
    engine->notifyDelegatesWithFrame(halfPicture(Qt::red), {});
    ASSERT_TRUE(spinUntil([&] { return at(20, 100) == Qt::red; }));
    while (engine->popEvent().event) {
    }
    QTest::mousePress(&view, Qt::LeftButton, Qt::ShiftModifier, {50, 60});
    QTest::keyPress(&view, Qt::Key_A);
    const RenderArguments click = engine->popEvent(), key = engine->popEvent();
    ASSERT_TRUE(click.event && key.event);
    EXPECT_EQ(click.event->type, RendererEvent::LeftMouseDown);
    EXPECT_EQ(click.event->modifierFlags, RendererEvent::Shift);
    EXPECT_EQ(click.mouseLocation, QPointF(0.25, 0.9));
    EXPECT_EQ(key.event->characters, "a");
}

TEST_F(EngineView, ResumesOnlyWhatItPaused) {
    view.resume();
    view.pause();
    EXPECT_EQ(engine->pauses, 1);
    view.updateRenderingEngine(nullptr);
    EXPECT_EQ(engine->pauses, 0);
}

TEST(PreviewPanel, ComesBackAsItWasSaved) {
    Stage stage;
    const auto first = make<HYProgramPreviewPanelController>(stage.show);
    first->floatPanel();
    first->showPreviewPanel();
    first->hidePanelTitleBar();
    first->previewPanel()->window()->setGeometry(40, 50, 320, 180);
    const QVariantMap state = first->dictionaryRepresentationOfVolatileState();
    first->cleanup();

    const auto second = make<HYProgramPreviewPanelController>(stage.show);
    second->adjustUIToVolatileState(state);
    ASSERT_TRUE(second->previewPanelOpen());
    const auto panel = second->previewPanel();
    EXPECT_TRUE(panel->isFloating() && panel->isBorderless());
    EXPECT_EQ(panel->window()->geometry(), QRect(40, 50, 320, 180));
    EXPECT_EQ(second->dictionaryRepresentationOfVolatileState(), state);

    panel->performScale(HYPreviewPanel::HalfSize);
    EXPECT_EQ(panel->window()->size(), stage.show->videoSize() / 2);
    panel->window()->show();
    EXPECT_TRUE(spinUntil([&] { return panel->window()->windowTitle() == "Untitled – Program Output (50%)"; }));
    panel->close();
    EXPECT_FALSE(second->previewPanelOpen());
}

TEST(PreviewPanel, ComesBackIntoSightWhereTheScreenIsSmaller) {
    Stage stage;
    const QRect screen = QGuiApplication::primaryScreen()->geometry();
    const auto before = make<HYProgramPreviewPanelController>(stage.show);
    before->showPreviewPanel();
    before->previewPanel()->window()->setGeometry(screen.right() - 50, 50, 320, 180);
    const QVariantMap state = before->dictionaryRepresentationOfVolatileState();
    before->cleanup();

    const auto now = make<HYProgramPreviewPanelController>(stage.show);
    now->adjustUIToVolatileState(state);
    ASSERT_TRUE(now->previewPanelOpen());
    EXPECT_TRUE(screen.contains(now->previewPanel()->window()->geometry().center()));
}

TEST(PreviewPanel, DoesNotOpenByItselfOverThatOfAnotherShow) {
    Stage tonight, lastWeek;
    const auto onAir = make<HYProgramPreviewPanelController>(tonight.show);
    onAir->showPreviewPanel();
    onAir->previewPanel()->window()->setGeometry(40, 50, 320, 180);
    const QVariantMap state = onAir->dictionaryRepresentationOfVolatileState();

    const auto beside = make<HYProgramPreviewPanelController>(lastWeek.show);
    beside->adjustUIToVolatileState(state);
    EXPECT_FALSE(beside->previewPanelOpen());
    EXPECT_EQ(beside->dictionaryRepresentationOfVolatileState(), state) << "it is saved as it was";
    beside->showPreviewPanel(); // by hand
    EXPECT_EQ(beside->dictionaryRepresentationOfVolatileState(), state);
    beside->cleanup();
    onAir->cleanup();

    const auto later = make<HYProgramPreviewPanelController>(lastWeek.show);
    later->adjustUIToVolatileState(state);
    EXPECT_TRUE(later->previewPanelOpen());
}

TEST(PreviewPanel, FloatingInFullScreenKeepsTheSizeToReturnTo) {
    Stage stage;
    const auto controller = make<HYProgramPreviewPanelController>(stage.show);
    controller->showPreviewPanel();
    const auto panel = controller->previewPanel();
    QWidget* window = panel->window();
    window->setGeometry(40, 50, 320, 180);
    window->show();
    panel->toggleFullScreen();
    ASSERT_TRUE(spinUntil([&] { return window->width() > 320; }));
    panel->floatWindow();
    EXPECT_TRUE(window->isFullScreen());
    EXPECT_TRUE(spinUntil([&] { return window->width() > 320; }));
    panel->toggleFullScreen();
    EXPECT_TRUE(spinUntil([&] { return window->geometry() == QRect(40, 50, 320, 180); }));
}

TEST(PreviewPanel, KeepsItsStoredFrameWhileItIsClosed) {
    Stage stage;
    const QVariantMap state{{"ProgramPanel", QVariantMap{{"open", false},
                                                         {"frame", stringFromRect({10, 20, 400, 300})},
                                                         {"borderless", false},
                                                         {"floating", true}}}};
    const auto controller = make<HYProgramPreviewPanelController>(stage.show);
    controller->adjustUIToVolatileState(state);
    EXPECT_FALSE(controller->previewPanel());
    EXPECT_EQ(controller->dictionaryRepresentationOfVolatileState(), state);
}

TEST(PreviewPanel, TheLayerPanelPausesThePreviewWhileItIsHidden) {
    Stage stage;
    const auto layer = stage.addLayer({}, "#0000ff");
    const auto controller = make<HYLayerPreviewPanelController>(stage.show);
    controller->showPreviewPanel();
    QWidget* window = controller->previewPanel()->window();
    layer->name = "Title";
    EXPECT_TRUE(window->windowTitle().contains("Title"));
    window->show();
    ASSERT_TRUE(QTest::qWaitForWindowExposed(window));
    controller->closePreviewPanel();

    stage.program->startRendering();
    stage.preview->startRendering();
    ASSERT_TRUE(spinUntil([&] { return stage.preview->preview() && stage.program->totalFrameCount() > 5; }, 20000));
    EXPECT_FALSE(stage.preview->latestFrame());
    window->show();
    EXPECT_TRUE(spinUntil([&] { return bool(stage.preview->latestFrame()); }, 20000));
}
