#include "EditorsTest.h"
#include "app/base/keys/HYMediaCommand.h"
#include "app/core/layers/LayerPasteboard.h"
#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/sources/SourceControls.h"
#include "app/core/sources/kinds/HYNoneVideoSource.h"
#include "app/core/sources/repository/AddedSources.h"
#include "app/window/editors/HYImageParameterView.h"
#include "app/window/editors/controls/HYPlayheadControl.h"
#include "platform/ui/Button.h"
#include "platform/ui/PopUpButton.h"

#include <QMimeData>

using namespace vela;
using namespace vela::testing;

namespace {

using Command = HYMediaCommand;

class Player : public Camera, public HYMediaControllable, public HYSourcePTZControls {
public:
    using Camera::Camera;
    void setMediaControllableDelegate(const Weak<HYMediaControllableDelegate>& to) override { delegate = to; }
    bool isPlaying() const override { return plays; }
    MediaTime playbackTime() const override { return {5, 1}; }
    MediaTime playbackDuration() const override { return {20, 1}; }
    quint64 supportedMediaControls() const override { return availableMediaControls(); }
    quint64 availableMediaControls() const override {
        return Command::FastForward | (plays ? Command::Pause : Command::Play);
    }
    bool activateMediaControls(quint64 command, const QVariantMap& options) override {
        heard.append(command);
        values.insert(options);
        return true;
    }
    bool deactivateMediaControls(quint64 command) override { return heard.append(-qint64(command)), true; }
    void updatePTZValues(const QVariantMap& wanted) override { values = wanted; }

    Weak<HYMediaControllableDelegate> delegate;
    bool plays = false;
    QList<qint64> heard; // what is let go, negative
    QVariantMap values;
};

class SourceEditors : public EditorsTest {
protected:
    template <typename T> Ref<T> insert(const QString& name) {
        const auto source = make<T>(show);
        source->setName(name);
        show->sourceRepository->insertSource(source);
        return source;
    }
    static bool drop(QWidget* on, const DragItem& item) {
        const std::unique_ptr<QMimeData> data(makeDragData({item}));
        QDragEnterEvent enter({5, 5}, Qt::CopyAction | Qt::MoveAction, data.get(), Qt::LeftButton, {});
        QApplication::sendEvent(on, &enter);
        if (!enter.isAccepted()) return false;
        QDropEvent dropped({5, 5}, Qt::CopyAction | Qt::MoveAction, data.get(), Qt::LeftButton, {});
        QApplication::sendEvent(on, &dropped);
        drain();
        return true;
    }
};

} // namespace

TEST_F(SourceEditors, ThePopUpChoosesAndFollowsSources) {
    const auto first = insert<Camera>("First"), second = insert<Camera>("Second");
    edit({{"logo", "image"}});
    auto* popUp = control<PopUpButton>("logo");
    variant->setSource(first, "logo");
    drain();
    EXPECT_EQ(popUp->currentText(), "First");
    QTest::keyClick(popUp, Qt::Key_Down);
    drain();
    EXPECT_EQ(variant->sourceForInputKey("logo"), second);
    EXPECT_EQ(control<HYImageParameterView>("logo")->source(), second);
    second->setName("Renamed");
    EXPECT_TRUE(spinUntil([&] { return popUp->currentText() == "Renamed"; }));
    QTest::keyClick(popUp, Qt::Key_End);
    drain();
    EXPECT_EQ(variant->sourceForInputKey("logo"), HYNoneVideoSource::sharedNoneSource());
    EXPECT_EQ(popUp->currentText(), "None");
}

TEST_F(SourceEditors, TheWellTakesWhatTheInputCanUse) {
    const auto camera = insert<Camera>("Camera");
    edit({{"logo", "image"}});
    auto* well = control<HYImageParameterView>("logo");
    const QString picture = folder_.filePath("logo.png"), other = folder_.filePath("letter.odt");
    QImage(4, 4, QImage::Format_RGB32).save(picture);
    QFile(other).open(QIODevice::WriteOnly);

    EXPECT_FALSE(drop(well, {{"file", other}}));
    EXPECT_FALSE(drop(well, {{HYSourcePasteboardType, QVariantMap{{"identifier", "unknown"}}}}));
    const QVariantMap dragged = fromDocument({{"identifier", camera->identifier()}}, *camera->show());
    EXPECT_TRUE(drop(well, {{HYSourcePasteboardType, dragged}}));
    EXPECT_EQ(well->source(), camera);
    EXPECT_TRUE(drop(well, {{"file", picture}}));
    EXPECT_EQ(well->source()->className(), "HYImageVideoSource");
    EXPECT_FALSE(well->showsDragHighlight());
}

TEST_F(SourceEditors, TheTransportDrivesWhatIsBound) {
    const auto film = insert<Player>("Film");
    edit({{"clip", "image"}});
    variant->setSource(film, "clip");
    drain();
    auto* playhead = control<HYPlayheadControl>("clip");
    const auto buttons = playhead->parentWidget()->findChildren<Button*>();
    EXPECT_FALSE(buttons[0]->isEnabled());
    buttons[3]->click();
    buttons[2]->click();
    EXPECT_EQ(std::exchange(film->heard, {}), (QList<qint64>{32, -32, 1, -1}));

    drag(playhead, {{1, 5}, {9999, 5}});
    EXPECT_EQ(std::exchange(film->heard, {}), (QList<qint64>{2, 8192, 16384, 1, 8192, 16384, 1, 16384, 1}));
    EXPECT_EQ(film->values["time"], 20);

    film->plays = true;
    film->delegate.lock()->availableMediaControlsDidChange(*film);
    ASSERT_TRUE(spinUntil([&] { return playhead->playheadPosition() == 5; }));
    buttons[2]->click();
    drag(playhead, {{1, 5}});
    EXPECT_EQ(film->heard, (QList<qint64>{2, -2, 2, 8192, 16384, 1, 1}));

    variant->setSource(insert<Camera>("Camera"), "clip");
    drain();
    EXPECT_FALSE(playhead->isVisible());
}

TEST_F(SourceEditors, AFilmPlaysOnWhenItsTransportGoesUnderThePointer) {
    const auto film = insert<Player>("Film");
    film->plays = true;
    edit({{"clip", "image"}});
    variant->setSource(film, "clip");
    drain();
    auto* playhead = control<HYPlayheadControl>("clip");
    sendMouse(playhead->parentWidget()->findChildren<Button*>()[3], QEvent::MouseButtonPress, {5, 5});
    sendMouse(playhead, QEvent::MouseButtonPress, {1, 5});
    film->heard.clear();
    view.reset();
    EXPECT_EQ(film->heard, (QList<qint64>{-32, 1}));
}

TEST_F(SourceEditors, ARowOutlivesItsViewWhileItAsksForFiles) {
    edit({{"sound_TypeAudio", "image"}});
    const QPointer<PopUpButton> popUp = control<PopUpButton>("sound_TypeAudio");
    struct : Responder {
        using Responder::addAction;
    } window;
    window.addAction("addMedia:", [&](const ActionSender&) {
        view.reset(); // as when remote control selects another layer while the panel is open
        EXPECT_TRUE(popUp);
    });
    window.setWidget(view.get());
    QTest::keyClick(popUp, Qt::Key_End);
    EXPECT_FALSE(view);
}

TEST_F(SourceEditors, ASoundInputTakesTheFileThatIsChosenLater) {
    edit({{"sound_TypeAudio", "image"}});
    struct : Responder {
        using Responder::addAction;
    } window;
    AddedSourcesHandler didAdd;
    window.addAction("addMedia:", [&](const ActionSender& sender) {
        didAdd = sender.representedObject.value<AddedSourcesHandler>();
    });
    window.setWidget(view.get());
    QTest::keyClick(control<PopUpButton>("sound_TypeAudio"), Qt::Key_End);
    ASSERT_TRUE(didAdd);
    view.reset(); // another layer was selected while the panel was open
    const auto film = insert<Player>("Film");
    didAdd({film, insert<Player>("Another")});
    EXPECT_EQ(variant->sourceForInputKey("sound_TypeAudio"), film);
}

TEST_F(SourceEditors, AWellShowsTheLatestFrameWhileItIsSeen) {
    const auto camera = insert<Camera>("Camera");
    HYImageParameterView well;
    well.resize(160, 90);
    well.setOutputMirrored(true);
    well.updateSource(camera);
    EXPECT_FALSE(camera->active());
    well.show();
    for (const QColor left : {Qt::red, Qt::blue, Qt::green}) {
        QImage picture(2, 1, QImage::Format_RGB32);
        picture.fill(Qt::white);
        picture.setPixelColor(0, 0, left);
        camera->scheduleVideoFrame(std::make_shared<NMNSImageFrame>(picture.scaled(320, 180)));
    }
    const auto shownAt = [&](int x) { return well.grab().toImage().pixelColor(x, 30); };
    EXPECT_TRUE(spinUntil([&] { return shownAt(140) == Qt::green; }));

    well.setDrawBorder(false);
    well.setShowTallyLight(true);
    camera->updateTallyState(HYTallyStateProgram, show.get());
    EXPECT_TRUE(spinUntil([&] { return shownAt(4) != Qt::white && shownAt(5) == Qt::white; }));

    well.pauseUpdating();
    EXPECT_FALSE(camera->active());
    well.resumeUpdating();
    EXPECT_TRUE(camera->active());
    show->sourceRepository->removeSource(camera);
    EXPECT_TRUE(spinUntil([&] { return well.source() == HYNoneVideoSource::sharedNoneSource(); }));
    EXPECT_NE(shownAt(140), Qt::green);
}

TEST_F(SourceEditors, AWellRecallsPositionsOfACamera) {
    const auto camera = insert<Player>("Camera");
    HYImageParameterView well;
    well.resize(200, 120);
    well.setShowPTZControls(true);
    well.updateSource(camera);
    well.show();
    camera->ptzPositions = QList<QVariant>(3, QVariantMap{{"HYPTZPositionDescription", "The desk"}});
    camera->hasPTZSupport = true;
    ASSERT_TRUE(spinUntil([&] { return well.findChildren<Button*>().size() == 3; }));
    Button* last = well.findChildren<Button*>().last();
    EXPECT_EQ(last->pos(), QPoint(7, 7 + last->height()));
    last->click();
    EXPECT_EQ(camera->values, (QVariantMap{{"HYDevicePTZRecallPreset", 3}, {"HYDevicePTZRecallSpeed", 0.2}}));

    int clicks = 0;
    well.receivedClick = [&](QMouseEvent&) { ++clicks; };
    for (const auto button : {Qt::RightButton, Qt::MiddleButton, Qt::LeftButton})
        QTest::mouseClick(&well, button, {}, {100, 100});
    EXPECT_EQ(clicks, 1);
}
