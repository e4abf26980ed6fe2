#include "app/core/sources/tests/RepositoryFixture.h"
#include "app/kinds/media/movies/HYMoviePlayerSource.h"
#include "app/kinds/media/views/HYMovieSourceSettingsViewController.h"
#include "app/window/mixer/HYAudioControl.h"
#include "platform/media/tests/Clips.h"
#include "platform/ui/Button.h"
#include "platform/ui/Images.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/Views.h"

#include <QTest>

namespace vela::testing {
namespace {

class MovieSettings : public RepositoryTest {
protected:
    MovieSettings() {
        const QString path = clips.make("tone.wav", "-f lavfi -i sine=duration=0.2");
        source = HYMoviePlayerSource::withFileReference(
            show, show->fileRepository->addFileReferenceWithFileURL(QUrl::fromLocalFile(path),
                                                                    HYFileReferenceModeAbsolutePath));
        UndoDisabled disabled(show->undo);
        repository->insertSource(source);
        settings = viewFor(source);
        settings->view()->resize(240, 120);
        settings->view()->show();
    }
    ~MovieSettings() override { repository->cleanup(); }

    const Clips clips;
    Ref<HYMoviePlayerSource> source;
    Ref<ViewController> settings;
};

TEST_F(MovieSettings, GainIsHeardDuringADragAndUndoneAtOnce) {
    auto* fader = settings->view()->findChild<HYAudioControl*>();
    ASSERT_TRUE(spinUntil([&] { return fader->isVisible(); }));
    const QPoint middle = fader->rect().center();
    QTest::mousePress(fader, Qt::LeftButton, {}, middle);
    for (const int way : {10, 20}) QTest::mouseMove(fader, middle - QPoint(way, 0));
    const double dragged = source->gain();
    EXPECT_LT(dragged, 0.95);
    EXPECT_FALSE(undo->canUndo());
    step([&] { QTest::mouseRelease(fader, Qt::LeftButton, {}, middle - QPoint(20, 0)); });
    EXPECT_EQ(source->gain(), dragged);
    undo->undo();
    EXPECT_EQ(source->gain(), 1);
    EXPECT_EQ(fader->value(), 1);
}

TEST_F(MovieSettings, FollowsModeAndFile) {
    auto* mode = settings->view()->findChild<PopUpButton*>("playbackMode");
    EXPECT_EQ(mode->currentText(), "Once");
    mode->setCurrentIndex(1);
    step([&] { Q_EMIT mode->activated(1); });
    EXPECT_EQ(source->playbackMode(), HYMoviePlaybackModeLoop);

    const auto* find = settings->view()->findChild<Button*>("showMissingFileAlert:");
    EXPECT_FALSE(find->isVisible());
    QFile::remove(source->fileReference()->fileURL().toLocalFile());
    source->fileReference()->checkFileStatus();
    EXPECT_TRUE(find->isVisible());
    EXPECT_FALSE(settings->view()->findChild<Button*>("showMovieSourceAdvancedSettings:")->isEnabled());
}

TEST_F(MovieSettings, FilmShowsAPictureOfItsOwn) {
    const QString path = clips.make("film.mov", "-f lavfi -i color=red:size=64x36:duration=1");
    source->fileReference =
        show->fileRepository->addFileReferenceWithFileURL(QUrl::fromLocalFile(path), HYFileReferenceModeAbsolutePath);
    ASSERT_TRUE(spinUntil([&] { return imageSize(source->sourceRepositoryIcon()) == QSizeF(256, 144); }, 20000));
    EXPECT_GT(bitmapOf(source->sourceRepositoryIcon()).pixelColor(100, 100).red(), 220);
}

} // namespace
} // namespace vela::testing
