#include "DocumentTest.h"

using namespace vela;
using namespace vela::testing;

namespace {

using OnAir = DocumentTest;

// Reads every frame on the program's thread, as an output does.
struct Output : HYProgramRenderingEngineDelegate {
    std::atomic<int> frames = 0, gaps = 0;
    std::optional<MediaTime> due;

    void didRenderFrame(HYProgramRenderingEngine&, const RenderedFrameRef& frame) override {
        if (due && *due != frame->presentationTimeStamp) ++gaps;
        due = frame->presentationTimeStamp + frame->duration;
        ++frames;
    }
};

// Nothing here waits for the engines between two steps, so that the steps fall into their frames.
TEST_F(OnAir, LayersSwitchSourcesGoAndComeBackAndTheShowIsSavedAllAtOnce) {
    const auto show = newsShow();
    show->showController->showSettings->frameRate = MediaTime(1, 60);
    const auto layers = show->layers->layers();
    const auto picture = layers.last();
    const auto blue = picture->editSetting(), red = picture->addSetting();
    const QString identifier = addPicture(show, "Red", {160, 90}, Qt::red)->identifier();
    red->setSource(show->sourceRepository->sourceForIdentifier(identifier), "hyIn_VideoSourceAImage");
    ASSERT_TRUE(shows(*show, Qt::blue));
    const auto output = std::make_shared<Output>();
    show->programRenderingEngine->addProgramRenderingDelegate(output);
    show->startShow();

    for (int round = 0; round < 12 || output->frames < 60; ++round) {
        const auto switched = layers[round % 2];
        show->layers->layersController->setSelectedObjects({layers[round % 3]}); // for the preview
        picture->changeLiveSetting(red);
        switched->toggleActiveState();
        endTurn();
        show->sourceRepository->removeSource(show->sourceRepository->sourceForIdentifier(identifier));
        endTurn();
        ASSERT_TRUE(storeShow(show, url, HYDocument::Save));
        show->undoManager()->undo();
        ASSERT_TRUE(show->sourceRepository->sourceForIdentifier(identifier));
        ASSERT_TRUE(round % 4 != 0 || shows(*show, Qt::red));
        picture->changeLiveSetting(blue);
        endTurn();
        show->layers->duplicateLayer();
        endTurn();
        ASSERT_TRUE(storeShow(show, url, HYDocument::Save));
        show->undoManager()->undo();
        show->showController->showSettings->width = round % 2 ? 320 : 322;
    }
    EXPECT_EQ(output->gaps, 0);
    EXPECT_EQ(show->layers->layers(), layers);

    picture->changeLiveSetting(red);
    EXPECT_TRUE(shows(*show, Qt::red));
    ASSERT_TRUE(storeShow(show, url, HYDocument::Save));
    show->close();
    EXPECT_TRUE(shows(*open(path), Qt::red));
}

TEST_F(OnAir, APictureThatOnlyThePackageHeldComesBackAfterASaveWithoutIt) {
    storeNewsShow();
    const auto show = open(path);
    for (const auto& source : show->sourceRepository->sources())
        if (source->name().contains("Studio")) show->sourceRepository->removeSource(source);
    endTurn();
    ASSERT_TRUE(storeShow(show, url, HYDocument::Save));
    show->undoManager()->undo();
    EXPECT_TRUE(shows(*show, Qt::blue));
    ASSERT_TRUE(storeShow(show, url, HYDocument::Save));
    show->close();
    EXPECT_TRUE(shows(*open(path), Qt::blue));
}

} // namespace
