#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/core/sources/tests/RepositoryFixture.h"
#include "app/kinds/media/playlists/HYPlaylistSource.h"
#include "app/kinds/media/playlists/views/HYPlaylistSourceSettingsViewController.h"
#include "platform/media/tests/Clips.h"
#include "platform/ui/Button.h"
#include "platform/ui/FilePanels.h"
#include "platform/ui/Views.h"
#include "platform/ui/tests/Answers.h"

namespace vela::testing {
namespace {

struct PlaylistSettings : RepositoryTest {
    PlaylistSettings() {
        source->referenceMode = HYFileReferenceModeAbsolutePath;
        for (const char* name : {"a", "b", "c", "d", "e"})
            source->addFilesToPlaylist({QUrl::fromLocalFile(tone(name))}, 9);
        pane->view()->resize(220, 400);
        pane->view()->show();
    }
    QString tone(const QString& name) const {
        const QString path = clips.path(name + ".wav");
        QFile::copy(clips.make("tone.wav", "-f lavfi -i sine=d=0.1"), path);
        return path;
    }
    std::string titles() const {
        QString all;
        for (const auto& item : source->playlist()) all += item->artistTitleDisplayString();
        return all.toStdString();
    }
    DragOperation drop(const QList<DragItem>& items, DropPlace place, QObject* from = nullptr) const {
        const std::unique_ptr<QMimeData> data(makeDragData(items));
        const DragInfo info{.data = data.get(), .operations = DragCopy | DragLink | DragMove, .source = from};
        const DragOperation operation = pane->validateDrop(info, place);
        EXPECT_EQ(pane->acceptDrop(info, place), operation != DragNone);
        return operation;
    }
    OutlineView* table() const { return pane->view()->findChild<OutlineView*>(); }

    const Clips clips;
    const Ref<HYPlaylistSource> source = make<HYPlaylistSource>(show);
    const Ref<HYPlaylistSourceSettingsViewController> pane =
        std::static_pointer_cast<HYPlaylistSourceSettingsViewController>(viewFor(source));
};

TEST_F(PlaylistSettings, TakesItsOwnRowsAndMediaFiles) {
    auto rows = pane->dragItemsFor({table()->itemAt(0), table()->itemAt(1)});
    EXPECT_EQ(drop(rows, {table()->itemAt(4)}, table()), DragMove);
    EXPECT_EQ(titles(), "cdabe");
    EXPECT_EQ(drop(rows, {nullptr, 0}), DragNone) << "from the same playlist in a copy of the show";
    EXPECT_EQ(drop({{{"file", __FILE__}}}, {nullptr, 0}), DragNone);
    EXPECT_EQ(drop({{{"file", tone("f")}}}, {nullptr, 1}), DragLink);
    EXPECT_EQ(titles(), "cfdabe");
}

TEST_F(PlaylistSettings, MovesWhatIsDraggedThoughTheListHasChangedMeanwhile) {
    const auto dragged = pane->dragItemsFor({table()->itemAt(1)});
    source->removeItemsAtIndexes({0}); // by a phone
    EXPECT_EQ(drop(dragged, {nullptr, 4}, table()), DragMove);
    EXPECT_EQ(titles(), "cdeb");
}

TEST_F(PlaylistSettings, ButtonsActOnTheirRowOrTheSelection) {
    ASSERT_TRUE(spinUntil([&] { return table()->viewAt(2); }));
    table()->viewAt(2)->findChild<Button*>("activatePlaylistItem:")->click();
    EXPECT_TRUE(source->playlist.at(2)->activeInCurrentPlaylist());
    table()->viewAt(1)->findChild<Button*>("removePlaylistItem:")->click();
    EXPECT_EQ(titles(), "acde");

    table()->selectRows({0, 1});
    const auto before = FilePanel::setAnswerer([&](FilePanel&) { return QStringList{tone("x"), tone("y")}; });
    pane->view()->findChild<Button*>("addFilesHandler:")->click();
    hearAnswers();
    FilePanel::setAnswerer(before);
    pane->view()->findChild<Button*>("removeFilesHandler:")->click();
    EXPECT_EQ(titles(), "xyde");
    EXPECT_TRUE(source->playlist.at(0)->activeInCurrentPlaylist());
}

TEST_F(PlaylistSettings, AMissingFileIsMarkedAtOnce) {
    source->addFilesToPlaylist({QUrl::fromLocalFile(clips.path("gone.mov"))}, 0);
    ASSERT_TRUE(spinUntil([&] { return table()->rowCount() == 6 && table()->viewAt(0); }));
    for (const Label* label : table()->viewAt(0)->findChildren<Label*>())
        EXPECT_EQ(label->palette().color(label->foregroundRole()), textColor(Tone::Error));
}

} // namespace
} // namespace vela::testing
