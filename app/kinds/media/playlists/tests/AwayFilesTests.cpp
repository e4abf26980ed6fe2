#include "app/base/shell/events/Troubles.h"
#include "app/core/rendering/tests/Compositions.h"
#include "app/core/sources/kinds/HYCompositionVideoSource.h"
#include "app/core/sources/tests/RepositoryFixture.h"
#include "app/kinds/media/movies/HYMoviePlayerSource.h"
#include "app/kinds/media/playlists/HYPlaylistSource.h"
#include "platform/data/Files.h"
#include "platform/data/PropertyList.h"
#include "platform/media/tests/Clips.h"

#include <gmock/gmock.h>

namespace vela::testing {
namespace {

// One source of each kind that has files, which lie on a disk that comes and goes.
struct AwayFiles : RepositoryTest {
    ~AwayFiles() override { repository->cleanup(); }

    QString onDisk(const QString& name) const { return folder.filePath("disk/" + name); }
    void plugIn() { ASSERT_TRUE(QDir(folder.path()).rename("away", "disk")); }
    void pullOut() { ASSERT_TRUE(QDir(folder.path()).rename("disk", "away")); }

    // The same names each time, and other content.
    void write(int side) {
        ASSERT_TRUE(QDir(folder.path()).mkpath("disk"));
        const auto put = [&](const QString& name, const QString& arguments) {
            QFile::remove(onDisk(name));
            ASSERT_TRUE(QFile::copy(clips.make(QString::number(side) + name, arguments), onDisk(name)));
        };
        const QString picture = QStringLiteral("-f lavfi -i color=red:s=%1x%1").arg(side);
        put("film.mov", picture + ":r=30:d=0.2 -c:v mjpeg");
        put("picture.png", picture + " -frames:v 1");
        put("song.wav", QStringLiteral("-f lavfi -i sine=r=48000:d=%1").arg(side));
        ASSERT_TRUE(writeFileAtomically(onDisk("list.m3u"), "song.wav\nfilm.mov\n"));
        const QVariantMap drawing = compositionDictionary({{"x"}}, {{"name", QString::number(side)}});
        ASSERT_TRUE(writeFileAtomically(onDisk("drawing.qtz"), *writePropertyList(drawing)));
    }

    Ref<HYFileReferenceSource> source(const QString& name) const {
        for (const auto& each : repository->sources())
            if (each->identifier() == name) return std::dynamic_pointer_cast<HYFileReferenceSource>(each);
        return nullptr;
    }
    // What it shows now; empty while that is not known, or something is wrong.
    QString shown(const QString& name) const {
        const auto found = source(name);
        if (!found || !found->isKnown() || !found->troubles->isEmpty()) return {};
        if (const auto drawing = std::dynamic_pointer_cast<HYCompositionVideoSource>(found))
            return drawing->compositionTemplateName();
        if (std::dynamic_pointer_cast<HYPlaylistSource>(found))
            return found->hasVideo() && found->hasAudio() ? "both" : "";
        const auto film = std::dynamic_pointer_cast<HYMoviePlayerSource>(found);
        if (film && !film->hasVideo()) return QString::number(qRound(film->assetTimeRange().duration.seconds()));
        return QString::number(found->expectedVideoFrameSize().width());
    }
    bool allShow(int side) const {
        return std::ranges::all_of(names, [&](const QString& name) {
            return shown(name) == (name == "list.m3u" ? "both" : QString::number(side));
        });
    }
    bool allMiss() const {
        return std::ranges::all_of(names, [&](const QString& name) { return !source(name)->troubles->isEmpty(); });
    }
    std::string all() const {
        QString text;
        for (const QString& name : names)
            text +=
                name + ": " + shown(name) + " " + (source(name) ? source(name)->troubles->gravest().text : "-") + "; ";
        return text.toStdString();
    }

    static constexpr int longest = 40000; // ms; the program looks for files every few seconds
    const QStringList names{"film.mov", "picture.png", "song.wav", "list.m3u", "drawing.qtz"};
    const Clips clips;
    QTemporaryDir folder;
};

TEST_F(AwayFiles, ADrawingOnAirGoesOnWhenItsDiskIsBackAndIsReadAgainAfterwards) {
    write(16);
    const auto file = show->fileRepository->addFileReferenceWithFileURL(QUrl::fromLocalFile(onDisk("drawing.qtz")),
                                                                        HYFileReferenceModeAbsolutePath);
    const auto drawing =
        std::dynamic_pointer_cast<HYCompositionVideoSource>(repository->loader.createSourceWithFileReference(file));
    ASSERT_TRUE(drawing);
    repository->insertSource(drawing);
    drawing->activateForRenderingTarget(HYRenderingTargetProgram);
    ASSERT_TRUE(spinUntil([&] { return drawing->composition() != nullptr; }, longest));
    const auto onAir = drawing->composition();
    pullOut();
    file->checkFileStatus();
    ASSERT_TRUE(spinUntil([&] { return file->fileStatus() == HYFileStatusMissing; }, longest));
    write(32);
    file->checkFileStatus();
    ASSERT_TRUE(spinUntil([&] { return file->fileStatus() == HYFileStatusFound; }, longest));
    EXPECT_FALSE(spinUntil([&] { return drawing->composition() != onAir; }, 1000)) << "it begins anew";
    drawing->deactivateForRenderingTarget(HYRenderingTargetProgram);
    EXPECT_TRUE(spinUntil([&] { return drawing->compositionTemplateName() == "32"; }, longest));
}

TEST_F(AwayFiles, AShowThatIsSavedMeanwhileKeepsWhatADrawingNeeds) {
    const auto refer = [&](const QString& name) {
        return show->fileRepository
            ->addFileReferenceWithFileURL(QUrl::fromLocalFile(onDisk(name)), HYFileReferenceModeAbsolutePath)
            ->identifier();
    };
    const QStringList files{refer("drawing.qtz"), refer("picture.png")};
    const auto drawing = repository->loader.createSourceWithProperties(
        {{"class", "HYCompositionVideoSource"},
         {"identifier", "drawing"},
         {"fileReference", files[0]},
         {"inputValuesOfFileReferences", QVariantMap{{"logo", files[1]}}},
         {"compositionVideoSourceIndentifiers", QVariantMap{{"image", "camera"}}}});
    ASSERT_TRUE(drawing);
    QVariantMap needed;
    (*drawing)->determineSavingDependencies(needed);
    EXPECT_THAT(needed["fileReferences"].toStringList(), ::testing::UnorderedElementsAreArray(files));
    EXPECT_EQ(needed["sources"].toStringList(), QStringList("camera"));
    (*drawing)->cleanup();
}

TEST_F(AwayFiles, AreToldAndTakenUpAgainWheneverTheyWentAndWhateverTheKind) {
    write(16);
    QVariantList stored;
    QSet<QString> files;
    for (const QString& name : names) {
        const auto made =
            repository->loader.createSourceWithFileReference(show->fileRepository->addFileReferenceWithFileURL(
                QUrl::fromLocalFile(onDisk(name)), HYFileReferenceModeAbsolutePath));
        ASSERT_TRUE(made) << qPrintable(name);
        made->setIdentifier(name);
        repository->insertSource(made);
    }
    ASSERT_TRUE(spinUntil([&] { return allShow(16); }, longest)) << all();
    for (const QString& name : names) {
        stored.append(source(name)->dictionaryRepresentation());
        QVariantMap needed;
        source(name)->determineSavingDependencies(needed);
        for (const QVariant& file : needed["fileReferences"].toList()) files.insert(file.toString());
    }
    const QVariantList references = show->fileRepository->storedFiles(files, {}).references;

    pullOut();
    open();
    show->fileRepository->addFileReferencesFromPropertyList(references, {});
    repository->loader.readSources(stored);
    ASSERT_EQ(repository->sources().size(), names.size());
    EXPECT_TRUE(spinUntil([&] { return allMiss(); }, longest)) << all();
    EXPECT_EQ(source("drawing.qtz")->dictionaryRepresentation()["inputValues"], stored.last().toMap()["inputValues"]);
    plugIn();
    EXPECT_TRUE(spinUntil([&] { return allShow(16); }, longest)) << "away at the opening. " << all();

    pullOut();
    EXPECT_TRUE(spinUntil([&] { return allMiss(); }, longest)) << all();
    plugIn();
    EXPECT_TRUE(spinUntil([&] { return allShow(16); }, longest)) << "away later. " << all();

    pullOut();
    EXPECT_TRUE(spinUntil([&] { return allMiss(); }, longest)) << all();
    write(32);
    EXPECT_TRUE(spinUntil([&] { return allShow(32); }, longest)) << "others in their place. " << all();
}

} // namespace
} // namespace vela::testing
