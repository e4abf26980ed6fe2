#include "DocumentTest.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/mixes/HYAudioMixConfiguration.h"
#include "app/core/document/RecentShows.h"
#include "app/core/document/ShowChanges.h"
#include "app/core/document/ShowRecovery.h"
#include "app/core/document/ShowSaver.h"
#include "app/core/rendering/tests/Compositions.h"
#include "app/core/show/ShowWindow.h"
#include "platform/data/Folders.h"
#include "platform/data/OpenFilePath.h"
#include "platform/data/SealedTexts.h"
#include "platform/data/UserDefaults.h"
#include "platform/testing/SilentVolume.h"
#include "platform/ui/tests/Answers.h"

#include <QDeadlineTimer>
#include <QProcess>
#include <QPushButton>
#include <cerrno>
#include <csignal>
#include <dlfcn.h>
#include <sys/resource.h>
#include <sys/statfs.h>
#include <thread>

using namespace vela;
using namespace vela::testing;

static bool knowsLinks = true, takesAllNames = true, keepsTimes = true;
static std::atomic<bool> isFlushing = false, mayFlush = true, canFlush = true, isSlow = false;

// Stands before the system's, so that any volume can be one without hard links, as USB sticks are.
extern "C" int linkat(int fromFolder, const char* from, int toFolder, const char* to, int flags) noexcept {
    static const auto link = reinterpret_cast<decltype(&linkat)>(dlsym(RTLD_NEXT, "linkat"));
    if (knowsLinks) return link(fromFolder, from, toFolder, to, flags);
    errno = EPERM;
    return -1;
}

// As many shares refuse it.
extern "C" int utimensat(int folder, const char* path, const timespec times[2], int flags) noexcept {
    static const auto change = reinterpret_cast<decltype(&utimensat)>(dlsym(RTLD_NEXT, "utimensat"));
    if (keepsTimes) return change(folder, path, times, flags);
    errno = EPERM;
    return -1;
}

// As those sticks do it with some signs.
extern "C" int mkdir(const char* path, mode_t mode) noexcept {
    static const auto make = reinterpret_cast<decltype(&mkdir)>(dlsym(RTLD_NEXT, "mkdir"));
    if (takesAllNames || !strchr(path, ':')) return make(path, mode);
    errno = ENOENT;
    return -1;
}

static QString movedAt, movedFrom, movedTo, movedThere; // as soon as something is written whose path has the first
static std::atomic<bool> isToMove = false, isToRemove = false;
static QString awaitedPath; // of what is to be written through to the disk
static std::atomic<bool> isAwaited = false;

// As on a disk that takes its time to write out a film that is copied into a show, or can't.
extern "C" int fsync(int file) {
    static const auto flush = reinterpret_cast<decltype(&fsync)>(dlsym(RTLD_NEXT, "fsync"));
    const QString path = openFilePath(file);
    if (path.contains("/News.hyshow/Files/.")) {
        for (isFlushing = true; !mayFlush;) std::this_thread::sleep_for(std::chrono::milliseconds(5));
        if (!canFlush.exchange(true)) return errno = EIO, -1;
    }
    if (isAwaited && path == awaitedPath) isAwaited = false;
    if (isToMove && path.contains(movedAt) && isToMove.exchange(false)) {
        ::rename(QFile::encodeName(movedFrom).constData(), QFile::encodeName(movedTo).constData());
        if (isToRemove.exchange(false)) (void)removeItem(movedTo);
        ::rename(QFile::encodeName(movedThere).constData(), QFile::encodeName(movedFrom).constData());
    }
    return flush(file);
}

// As some shares need their time for each answer.
extern "C" int statfs(const char* path, struct statfs* status) noexcept {
    static const auto ask = reinterpret_cast<decltype(&statfs)>(dlsym(RTLD_NEXT, "statfs"));
    if (isSlow) std::this_thread::sleep_for(std::chrono::milliseconds(150));
    return ask(path, status);
}

namespace {

using Saving = DocumentTest;

QVariantMap with(const QVariant& dictionary, const QString& key, const QVariant& value) {
    QVariantMap changed = dictionary.toMap();
    changed.insert(key, value);
    return changed;
}

// The first place where they differ; empty when there is none.
QString difference(const QVariant& a, const QVariant& b, const QString& place = {}) {
    if (a == b) return {};
    const QVariantMap one = a.toMap(), other = b.toMap();
    for (const QString& key : one.keys() + other.keys())
        if (one.value(key) != other.value(key)) return difference(one.value(key), other.value(key), place + '/' + key);
    for (int i = 0; a.typeId() == QMetaType::QVariantList && i < std::min(a.toList().size(), b.toList().size()); ++i)
        if (a.toList()[i] != b.toList()[i])
            return difference(a.toList()[i], b.toList()[i], place + '/' + QString::number(i));
    return place + ": " + QDebug::toString(a).left(200) + " became " + QDebug::toString(b).left(200);
}

// A film whose copy the disk is just writing out, until it may.
Ref<HYFileReference> beginToCopy(const Ref<HYDocument>& show, const QString& film) {
    EXPECT_TRUE(writeFileAtomically(film, "the film"));
    isFlushing = mayFlush = false;
    const auto file = show->fileRepository->addFileReferenceWithFileURL(QUrl::fromLocalFile(film),
                                                                        HYFileReferenceModeCopiedIntoDocument);
    EXPECT_TRUE(spinUntil([] { return isFlushing.load(); }));
    return file;
}

// The show is saved with that film, but for its copy.
Ref<HYFileReference> saveWithFilm(const Ref<HYDocument>& show, const QString& film) {
    const auto file = beginToCopy(show, film);
    show->sourceRepository->insertSource(HYImageVideoSource::withFileReference(show, file));
    show->saveDocument();
    const QString document = show->fileURL().toLocalFile() + "/Document.plist";
    EXPECT_TRUE(spinUntil([&] { return readFile(document).valueOr({}).contains(file->identifier().toUtf8()); }, 30000));
    return file;
}

// Where a stored show has the file.
QString placeIn(const QString& package, const HYFileReference& file) {
    for (const QVariant& each : readDictionaryFile(package + "/Document.plist")->value("fileReferences").toList())
        if (each.toMap()["identifier"] == file.identifier())
            return QUrl(each.toMap()["fileURL"].toString()).toLocalFile();
    return {};
}

TEST_F(Saving, APackageHasItsFixedFiles) {
    const auto show = newsShow();
    ASSERT_TRUE(shows(*show, Qt::blue));
    EXPECT_TRUE(show->isDocumentEdited());
    chosenPath = folder.filePath("News");
    ASSERT_TRUE(saves(show));
    EXPECT_FALSE(show->isDocumentEdited());
    EXPECT_EQ(show->showController->showMetadata->displayShowTitle(), "News");
    EXPECT_EQ(RecentShows::urls().value(0), url);
    EXPECT_EQ(QDir(path).entryList(QDir::AllEntries | QDir::NoDotAndDotDot | QDir::Hidden).join(' ').toStdString(),
              "Animations Contents Document.plist Files Filters Format.plist Layers QuickLook");
    EXPECT_EQ(readFile(path + "/Contents/PkgInfo").valueOr({}), "VELAShow");
    EXPECT_EQ(readDictionaryFile(path + "/Format.plist")->value("HYDocumentFormatVersion"), "3.200");
    EXPECT_EQ(readDictionaryFile(path + "/Format.plist")->value("HYMacOSVersion"), QSysInfo::prettyProductName());
    EXPECT_GT(QImage(path + "/QuickLook/Preview.jpg").pixelColor(160, 90).blue(), 240);
    EXPECT_EQ(QDir(path + "/Layers").entryList(QDir::Files).size(), 3);
}

TEST_F(Saving, OpeningAndSavingChangesNothingNotEvenWhatIsNotUnderstood) {
    storeNewsShow();
    ASSERT_TRUE(writeFileAtomically(path + "/Layers/future.qtz", "a composition of a later day"));
    editStored([](QVariantMap& document) {
        document["future"] = QVariantList{1, QByteArray("two")};
        document["documentState"] =
            with(document["documentState"], "outputDestinations", QVariantList{QVariantMap{{"class", "Beamer"}}});
        document["volatileState"] = with(document["volatileState"], "future", 2.5);
        QVariantMap ofShow = document["documentState"].toMap()["showController"].toMap();
        for (QVariant& record : ofShow) record = with(record, "future", true);
        document["documentState"] = with(document["documentState"], "showController", ofShow);
        QVariant& audio = document["com.marbeck.document.audiograph"];
        QVariantList mixes = audio.toMap()["HYAudioGraphMixConfigurations"].toList();
        QVariantList rows = mixes.first().toMap()["layerRepresentations"].toList();
        rows.last() = with(rows.last(), "future", 4);
        mixes.first() = with(with(mixes.first(), "future", 3), "layerRepresentations", rows);
        audio = with(with(audio, "future", "sound"), "HYAudioGraphMixConfigurations", mixes);
        QVariantList layers = document["layers"].toList(), sources = document["sources"].toList();
        document["volatileState"] = with(document["volatileState"], "selectedLayer", layers[1].toMap()["identifier"]);
        layers.insert(1, QVariantMap{{"identifier", "L"}, {"compositionIdentifier", "org.example.future"}});
        sources.insert(1, QVariantMap{{"identifier", "S"}, {"class", "Hologram"}});
        document["layers"] = layers;
        document["sources"] = sources;
        document["layerTemplates"] =
            document["layerTemplates"].toList() << QVariantMap{
                {"compositionIdentifier", "org.example.future"}, {"version", 1.0}, {"filename", "future.qtz"}};
    });
    const QVariantMap before = stored(path);
    const auto show = open(path);
    ASSERT_TRUE(show);
    EXPECT_TRUE(shows(*show, Qt::blue));
    EXPECT_FALSE(show->isDocumentEdited());
    EXPECT_FALSE(show->undoManager()->canUndo());
    ASSERT_TRUE(storeShow(show, url, HYDocument::Save));
    EXPECT_EQ(difference(before, stored(path)).toStdString(), "");
    EXPECT_EQ(readFile(path + "/Layers/future.qtz").valueOr({}), "a composition of a later day");
}

// A sync client brings the files of a show one after the other, and some bring them bit by bit.
TEST_F(Saving, ACompositionThatComesAfterTheShowWasOpenedStaysInIt) {
    storeNewsShow();
    editStored([](QVariantMap& document) {
        document["layerTemplates"] =
            document["layerTemplates"].toList()
            << QVariantMap{{"compositionIdentifier", "org.example.late"}, {"version", 1.0}, {"filename", "late.qtz"}};
    });
    const QString late = path + "/Layers/late.qtz";
    const QVariant listed = stored(path)["layerTemplates"];
    for (const bool hasBegun : {false, true}) {
        SCOPED_TRACE(hasBegun);
        ASSERT_TRUE(hasBegun ? writeFileAtomically(late, "half") : Result<void>());
        const auto show = open(path);
        ASSERT_TRUE(storeShow(show, url, HYDocument::Save));
        ASSERT_TRUE(writeFileAtomically(late, "a composition"));
        ASSERT_TRUE(storeShow(show, url, HYDocument::Save));
        EXPECT_EQ(readFile(late).valueOr({}), "a composition");
        EXPECT_EQ(stored(path)["layerTemplates"], listed);
        show->close();
    }
}

TEST_F(Saving, WhatCanNotBeMadeWhenAShowOpensIsTold) {
    storeNewsShow();
    const auto whole = open(path);
    editStored([](QVariantMap& document) {
        QVariantList layers = document["layers"].toList(), sources = document["sources"].toList();
        const QVariantMap filter{
            {"filterUUID", "F"}, {"filterIdentifier", "org.example.future"}, {"filterVersion", 1.0}};
        sources.last() = with(with(sources.last(), "name", "Host"), "filters", QVariantList{filter});
        sources.prepend(QVariantMap{{"identifier", "S"}, {"class", "Hologram"}, {"nameFallback", "Ghost"}});
        const QVariantList variants = layers.first().toMap()["layerSettings"].toList();
        layers.first() = with(layers.first(), "layerSettings",
                              variants + QVariantList{QVariantMap{{"identifier", "V"}, {"name", "Late"}}});
        layers.append(QVariantMap{{"identifier", "L"}, {"name", "Intro"}});
        document["sources"] = sources;
        document["layers"] = layers;
        document["documentState"] = with(document["documentState"], "outputDestinations",
                                         QVariantList{QVariantMap{{"type", "Beamer"}, {"title", "Hall"}}});
    });
    const auto find = [](const Ref<HYDocument>& show) {
        for (const Trouble& one : show->showController->troubles->shown())
            if (one.subject == "unmade") return one;
        return Trouble();
    };
    ASSERT_TRUE(storeShow(whole, QUrl::fromLocalFile(folder.filePath("Whole.hyshow")), HYDocument::SaveAs));
    const auto show = open(path);
    ASSERT_TRUE(spinUntil([&] { return !find(show).text.isEmpty(); }, 10000));
    EXPECT_EQ(find(show).text, "5 things of this show can't be made here");
    EXPECT_EQ(find(show).advice, "Missing: source “Ghost”, filter of “Host”, variant “Late”, layer “Intro”, output "
                                 "“Hall”. Saving the show keeps what is missing.");
    EXPECT_EQ(find(whole).text, "");
    find(show).mend();
    EXPECT_EQ(find(show).text, "");
}

TEST_F(Saving, WhatWasClearedOrTakenOverDoesNotComeBack) {
    storeNewsShow();
    editStored([](QVariantMap& document) {
        document["documentState"] = QVariantMap{{"showMetadata", QVariantMap{{"artist", "Ann"}, {"future", 1}}}};
        document["com.marbeck.document.audiograph"] = QVariantMap{{"HYAudioGraphOutputVolume", 0.5}};
    });
    const auto show = open(path);
    show->showController->showMetadata->artist = QString();
    ASSERT_TRUE(storeShow(show, url, HYDocument::Save));
    EXPECT_EQ(stored(path)["documentState"].toMap()["showController"].toMap()["showMetadata"].toMap().keys(),
              QStringList("future"));
    EXPECT_FALSE(stored(path)["com.marbeck.document.audiograph"].toMap().contains("HYAudioGraphOutputVolume"));
}

// As Ctrl+S does it with a field that is being edited.
TEST_F(Saving, WhatWasChangedRightBeforeIsNoChangeAfterwards) {
    const auto show = newsShow();
    const auto lowerThird = show->layers->layers().at(1)->editSetting();
    ASSERT_TRUE(spinUntil([&] { return lowerThird->renderedOnce(); }, 30000));
    endTurn();
    lowerThird->setValue(120.0, "hyGroup_Style__Scale");
    show->showController->showMetadata->title = "News";
    ASSERT_TRUE(storeShow(show, url, HYDocument::Save));
    spinUntil([] { return false; }, 400); // longer than a step waits for further edits
    EXPECT_FALSE(show->isDocumentEdited());
    EXPECT_TRUE(show->undoManager()->canUndo());
}

TEST_F(Saving, NamesInAShowBringNothingInFromOutside) {
    storeNewsShow();
    ASSERT_TRUE(writeFileAtomically(folder.filePath("secret"), "secret"));
    QFile::link(folder.filePath("secret"), path + "/Layers/link.qtz");
    editStored([](QVariantMap& document) {
        for (const char* name : {"../../secret", "link.qtz"})
            document["layerTemplates"] = document["layerTemplates"].toList()
                                         << QVariantMap{{"compositionIdentifier", name}, {"filename", name}};
    });
    ASSERT_TRUE(storeShow(open(path), url, HYDocument::Save));
    EXPECT_EQ(QDir(path + "/Layers").entryList(QDir::Files).size(), 3);
}

TEST_F(Saving, OnlyAnotherShowGetsAnotherIdentifier) {
    const auto show = blank();
    const auto identifierAfter = [&](const char* name, HYDocument::SaveOperation operation) {
        EXPECT_TRUE(storeShow(show, QUrl::fromLocalFile(folder.filePath(name)), operation));
        return stored(folder.filePath(name))["uniqueIdentifier"].toInt();
    };
    const int first = show->uniqueIdentifier();
    int changes = 0; // each costs the surfaces of panels their page
    const auto token = show->uniqueIdentifier.observe(show.get(), [&](int) { ++changes; });
    EXPECT_EQ(identifierAfter("A.hyshow", HYDocument::SaveAs), first);
    EXPECT_NE(identifierAfter("Copy.hyshow", HYDocument::SaveTo), first);
    EXPECT_EQ(show->displayName(), "A");
    EXPECT_EQ(identifierAfter("A.hyshow", HYDocument::Save), first);
    EXPECT_EQ(changes, 0);
    const int second = identifierAfter("B.hyshow", HYDocument::SaveAs);
    EXPECT_NE(second, first);
    EXPECT_EQ(show->uniqueIdentifier(), second);
}

TEST_F(Saving, ACompositionThatIsToldTheNewIdentifierIsNoChange) {
    const QString told = folder.filePath("told.qtz"), identifier = "told";
    ASSERT_TRUE(writePropertyListFile(
        told, compositionDictionary({{"hyIn_DocumentIdentifier", "string"}}, {{"hy_LayerIdentifier", identifier}})));
    auto& templates = HYLayerTemplateRepository::sharedLayerTemplateRepository();
    templates.addTemplateAtURL(QUrl::fromLocalFile(told));
    const auto layerTemplate = templates.layerTemplate(identifier);
    const auto show = blank();
    ASSERT_TRUE(show->layers->insertLayerTemplate(layerTemplate, 0));
    for (const char* name : {"A.hyshow", "B.hyshow"})
        ASSERT_TRUE(storeShow(show, QUrl::fromLocalFile(folder.filePath(name)), HYDocument::SaveAs));
    EXPECT_FALSE(show->hasUnsavedChanges());
    templates.removeTemplate(layerTemplate);
}

TEST_F(Saving, NoShowIsSavedOverAnotherThatIsOpen) {
    const auto show = blank(), other = blank();
    ASSERT_TRUE(storeShow(other, url, HYDocument::SaveAs));
    const QVariantMap before = stored(path);
    chosenPath = path;
    for (const auto operation : {HYDocument::SaveAs, HYDocument::SaveTo}) EXPECT_FALSE(saves(show, operation));
    EXPECT_EQ(asked.size(), 2);
    EXPECT_TRUE(show->fileURL().isEmpty());
    EXPECT_EQ(stored(path), before);
    other->close();
    EXPECT_TRUE(saves(show, HYDocument::SaveAs));
}

TEST_F(Saving, ATemplateLeavesOutWhatIsBuiltInAndMakesShowsOfTheirOwn) {
    storeNewsShow();
    editStored([](QVariantMap& document) { document["templateMetadata"] = QVariantMap{{"description", "old"}}; });
    const auto show = open(path);
    const QUrl target = QUrl::fromLocalFile(folder.filePath("Desk.hytemplate"));
    ASSERT_TRUE(storeTemplate(show, target, "For news"));
    EXPECT_EQ(show->fileURL(), url);
    EXPECT_EQ(stored(target.toLocalFile())["layerTemplates"], QVariantList());
    EXPECT_EQ(stored(target.toLocalFile())["templateMetadata"].toMap()["description"], "For news");

    const auto made = await([&](auto done) { controller.newDocumentWithTemplateURL(target, {}, done); });
    EXPECT_TRUE(made->fileURL().isEmpty());
    EXPECT_NE(made->uniqueIdentifier(), show->uniqueIdentifier());
    EXPECT_EQ(made->layers->layers().size(), 3);
}

TEST_F(Saving, TheVariantThatGoesOnAirNextIsKeptAndItsChoiceIsNoEdit) {
    const auto show = blank();
    const auto layer = addLayer(*show, "lowerthirds");
    for (int more = 0; more < 3; ++more) layer->addSetting();
    ASSERT_TRUE(storeShow(show, url, HYDocument::SaveAs));
    layer->settingsController->setSelectionIndex(1);
    EXPECT_FALSE(show->isDocumentEdited());
    const QUrl target = QUrl::fromLocalFile(folder.filePath("Desk.hytemplate"));
    ASSERT_TRUE(storeTemplate(show, target, {}));
    const auto edited = [](const HYDocument& document) {
        return document.layers->layers()[0]->settingsController->selectionIndex();
    };
    EXPECT_EQ(edited(*await([&](auto done) { controller.newDocumentWithTemplateURL(target, {}, done); })), 1);
    editStored([](QVariantMap& document) { // as older versions have it
        QVariantMap stored = document["layers"].toList()[0].toMap();
        stored.remove("editSetting");
        document["layers"] = QVariantList{stored};
        const QVariantMap second = stored["layerSettings"].toList()[2].toMap();
        document["volatileState"] =
            with(document["volatileState"], "selectedSettings", QVariantList{second["identifier"]});
    });
    show->close();
    EXPECT_EQ(edited(*open(path)), 2);
}

TEST_F(Saving, WhatIsSetInTheMixesIsNotLostWithoutAQuestion) {
    storeNewsShow();
    const auto show = open(path);
    const auto editsAndSaves = [&](auto change) {
        EXPECT_FALSE(show->isDocumentEdited());
        change();
        const bool isEdited = show->isDocumentEdited();
        EXPECT_TRUE(storeShow(show, url, HYDocument::Save));
        return isEdited;
    };
    const auto program = show->audioMixer->masterMixConfiguration();
    EXPECT_TRUE(editsAndSaves([&] { program->mute = true; }));
    Ref<HYAudioMixConfiguration> desk;
    EXPECT_TRUE(editsAndSaves([&] { (desk = show->audioMixer->createMix())->isPersisted = true; }));
    EXPECT_TRUE(editsAndSaves([&] { desk->title = "Desk"; }));
    EXPECT_TRUE(editsAndSaves([&] { desk->setDynamicsEffectIsEnabled(!desk->dynamicsEffectIsEnabled()); }));
    EXPECT_FALSE(editsAndSaves([&] { show->audioMixer->createMix(); })); // an output's own

    EXPECT_TRUE(editsAndSaves([&] { desk->followsMasterMixLayerVolumes = false; }));
    ASSERT_FALSE(desk->layerRepresentations.isEmpty());
    EXPECT_TRUE(editsAndSaves([&] { desk->layerRepresentations.at(0)->volume = 0.3; }));

    program->mute = false;
    answers = {"Cancel", "Don't Save"};
    EXPECT_FALSE(mayClose(show));
    EXPECT_EQ(asked, QStringList("Do you want to save the changes made to the document \"News\"?"));
    EXPECT_TRUE(closes(show));
    const auto again = open(path);
    endTurn();
    EXPECT_FALSE(again->isDocumentEdited());
}

// A cleaner may empty the working folder of a show that is open.
TEST_F(Saving, MediaThatOnlyTheOldPackageHasAreKept) {
    for (const bool links : {true, false}) {
        knowsLinks = links;
        const auto show = blank();
        const auto file = show->fileRepository->addFileReferenceWithData("the film", "a.png");
        show->sourceRepository->insertSource(HYImageVideoSource::withFileReference(show, file));
        ASSERT_TRUE(storeShow(show, url, HYDocument::SaveAs));
        ASSERT_TRUE(removeItem(show->fileRepository->tempFolderURL().toLocalFile()));
        const QString stored = path + "/Files/" + file->filenameInBundle(), copy = folder.filePath("Copy.hyshow");
        EXPECT_TRUE(storeShow(show, url, HYDocument::Save));
        EXPECT_EQ(readFile(stored).valueOr({}), "the film") << links;
        EXPECT_TRUE(storeShow(show, QUrl::fromLocalFile(copy), HYDocument::SaveTo));
        EXPECT_EQ(readFile(copy + "/Files/" + file->filenameInBundle()).valueOr({}), "the film") << links;
        show->close();
    }
    knowsLinks = true;
    EXPECT_EQ(asked, QStringList());
}

TEST_F(Saving, MediaThatAreNowhereAreToldOnTheShowsOwnWindow) {
    const auto show = blank(), other = blank();
    QWidget window, others;
    giveWindow(show, &window);
    giveWindow(other, &others);
    window.show();
    others.show();
    others.activateWindow();
    const auto file = show->fileRepository->addFileReferenceWithData("the film", "a.png");
    show->sourceRepository->insertSource(HYImageVideoSource::withFileReference(show, file));
    ASSERT_TRUE(removeItem(show->fileRepository->tempFolderURL().toLocalFile()));
    Alert::setAnswerer({});
    setHasDisplay(true);
    bool isSaved = false;
    chosenPath = path;
    show->saveDocument(HYDocument::Save, [&](bool saved) { isSaved = saved; });
    EXPECT_TRUE(spinUntil([&] { return isSaved; }, 30000)) << "the next save must not wait for the user";
    const auto* notice = window.findChild<QWidget*>("alert");
    ASSERT_TRUE(notice && notice->isVisible());
    EXPECT_FALSE(notice->isModal()) << "the show may be on air";
    bool mayClose = false;
    show->canCloseDocument([&](bool may) { mayClose = may; });
    EXPECT_FALSE(spinUntil([&] { return mayClose; }, 1000)) << "it would take the message along";
    setHasDisplay(false);
    for (auto* button : window.findChildren<QPushButton*>()) button->click();
    EXPECT_TRUE(spinUntil([&] { return mayClose; }, 30000));
}

// As on a stick that is mounted late, in a folder that is still being synchronised, and on a share that was silent.
TEST_F(Saving, FilmsThatWereNotThereWhenTheShowWasOpenedStayInIt) {
    storeNewsShow();
    const QString files = path + "/Files", aside = folder.filePath("Aside");
    const QStringList films = QDir(files).entryList(QDir::Files);
    ASSERT_EQ(films.size(), 2);
    for (const QString& missing : {files, files + '/' + films.first()}) {
        for (const bool comesBeforeTheSave : {true, false}) {
            ASSERT_TRUE(moveItem(missing, aside));
            const auto show = open(path);
            show->showController->showMetadata->title = "Changed";
            if (comesBeforeTheSave) {
                EXPECT_TRUE(moveItem(aside, missing));
            }
            EXPECT_TRUE(storeShow(show, url, HYDocument::Save));
            if (!comesBeforeTheSave) {
                EXPECT_TRUE(moveItem(aside, missing));
            }
            EXPECT_TRUE(storeShow(show, url, HYDocument::Save));
            EXPECT_EQ(QDir(files).entryList(QDir::Files), films);
            show->close();
            const auto again = open(path);
            EXPECT_TRUE(shows(*again, Qt::blue));
            again->close();
        }
    }
    EXPECT_EQ(asked, QStringList());
}

// From another computer, from a sync client and from a version control.
TEST_F(Saving, WhatOthersHavePutIntoTheFolderOfAShowStays) {
    storeNewsShow();
    const auto show = open(path);
    const QStringList theirs{"/Files/theirs.mov", "/Layers/theirs.qtz", "/Document (conflicted copy).plist",
                             "/.git/refs/heads/main"};
    ASSERT_TRUE(QDir().mkpath(path + "/.git/refs/heads"));
    for (const QString& name : theirs) ASSERT_TRUE(writeFileAtomically(path + name, "theirs"));
    show->layers->removeLayers({0});
    for (int time = 0; time < 2; ++time) EXPECT_TRUE(storeShow(show, url, HYDocument::Save));
    for (const QString& name : theirs) EXPECT_EQ(readFile(path + name).valueOr({}), "theirs") << qPrintable(name);
    EXPECT_EQ(QDir(path + "/Layers").entryList(QDir::Files).size(), 3) << "two of its own";
}

// On a share that can be stopped, so that a film stays on its way.
TEST_F(Saving, AFilmOnItsWayIsNamedByItsOriginalUntilItIsIn) {
    const SilentVolume card;
    if (!card.isMounted()) GTEST_SKIP() << "no such volumes here";
    storeNewsShow();
    QImage picture(64, 36, QImage::Format_RGB32);
    picture.fill(Qt::red);
    ASSERT_TRUE(picture.save(card.nearPath("film.png")));
    const QUrl film = QUrl::fromLocalFile(card.path("film.png"));
    const auto show = open(path);
    card.stop();
    const auto file = show->fileRepository->addFileReferenceWithFileURL(film, HYFileReferenceModeCopiedIntoDocument);
    show->sourceRepository->insertSource(HYImageVideoSource::withFileReference(show, file));
    show->saveDocument();
    show->showController->showMetadata->title = "Not saved";
    const auto entry = [&] {
        for (const QVariant& each : stored(path)["fileReferences"].toList())
            if (each.toMap()["identifier"] == file->identifier()) return each.toMap();
        return QVariantMap();
    };
    ASSERT_TRUE(spinUntil([&] { return !entry().isEmpty(); }, 30000));
    EXPECT_EQ(entry()["fileURL"], film.toString());
    EXPECT_EQ(entry()["referenceMode"], 1);
    answers = {"Cancel"};
    EXPECT_FALSE(closes(show));
    EXPECT_EQ(asked, QStringList("The document \"News\" is not saved yet, since a disk doesn't answer."));
    EXPECT_TRUE(show->saver().isSaving());

    file->referenceMode = HYFileReferenceModeAbsolutePath; // is not saved either
    card.goOn();
    ASSERT_TRUE(spinUntil([&] { return !show->saver().isSaving(); }, 30000));
    const QString copy = path + "/Files/" + file->filenameInBundle();
    EXPECT_EQ(entry()["fileURL"], QUrl::fromLocalFile(copy).toString());
    EXPECT_EQ(entry()["referenceMode"], 1);
    EXPECT_EQ(readFile(copy).valueOr({}), readFile(card.nearPath("film.png")).valueOr("none"));
    const QVariantMap written = stored(path)["documentState"].toMap()["showController"].toMap();
    EXPECT_FALSE(written["showMetadata"].toMap().contains("title")) << "what was changed since is not in it";
    EXPECT_EQ(asked.size(), 1);
}

// The first film is too long for its slow card, and nobody wants it any more.
TEST_F(Saving, AFilmThatWasAddedByMistakeHoldsUpNoSave) {
    const SilentVolume card({"--read-rate=8M"});
    if (!card.isMounted()) GTEST_SKIP() << "no such volumes here";
    storeNewsShow();
    const auto show = open(path);
    const auto add = [&](const QString& name, qint64 size) {
        EXPECT_TRUE(writeFileAtomically(card.nearPath(name), "the film") && QFile::resize(card.nearPath(name), size));
        return show->fileRepository->addFileReferenceWithFileURL(QUrl::fromLocalFile(card.path(name)),
                                                                 HYFileReferenceModeCopiedIntoDocument);
    };
    const auto mistaken = add("mistaken.png", qint64(1) << 30), wanted = add("wanted.png", 8);
    show->sourceRepository->insertSource(HYImageVideoSource::withFileReference(show, wanted));
    const auto copied = [&] { return mistaken->copyUnderWay() ? mistaken->copyUnderWay()->copied.load() : 0; };
    EXPECT_TRUE(spinUntil([&] { return copied() > 0; }, 30000));
    EXPECT_TRUE(storeShow(show, url, HYDocument::Save));
    EXPECT_EQ(readFile(path + "/Files/" + wanted->filenameInBundle()).valueOr({}), "the film");
    EXPECT_FALSE(mistaken->copyUnderWay());
    EXPECT_EQ(QDir(path + "/Files").entryList(QDir::Files | QDir::Hidden).size(), 3);

    ASSERT_TRUE(QFile::resize(card.nearPath("mistaken.png"), 8)); // it was no mistake
    show->sourceRepository->insertSource(HYImageVideoSource::withFileReference(show, mistaken));
    card.stop();
    show->saveDocument();
    EXPECT_TRUE(spinUntil([&] { return mistaken->copyUnderWay() != nullptr; })) << "the document does not wait for it";
    card.goOn();
    EXPECT_TRUE(storeShow(show, url, HYDocument::Save));
    EXPECT_EQ(readFile(path + "/Files/" + mistaken->filenameInBundle()).valueOr({}), "the film");
}

TEST_F(Saving, AFilmThatIsBeingCopiedComesIntoTheShow) {
    storeNewsShow();
    const auto show = open(path);
    QFile film(folder.filePath("film.png"));
    ASSERT_TRUE(film.open(QFile::WriteOnly) && film.write("the film") > 0 && film.flush());
    ASSERT_TRUE(film.setFileTime(QDateTime::currentDateTime().addDays(-2), QFile::FileModificationTime));
    for (const auto& [fails, refusesTimes] : {std::pair(false, false), {true, false}, {true, true}}) {
        asked.clear();
        keepsTimes = !refusesTimes;
        isFlushing = mayFlush = false;
        canFlush = !fails;
        const auto file = show->fileRepository->addFileReferenceWithFileURL(QUrl::fromLocalFile(film.fileName()),
                                                                            HYFileReferenceModeCopiedIntoDocument);
        show->sourceRepository->insertSource(HYImageVideoSource::withFileReference(show, file));
        EXPECT_TRUE(spinUntil([] { return isFlushing.load(); }));
        show->saveDocument();
        const QUrl plan = QUrl::fromLocalFile(folder.filePath("Plan.hyshow"));
        EXPECT_TRUE(storeShow(show, plan, HYDocument::SaveTo)) << "which has its turn after it";
        mayFlush = true;
        EXPECT_TRUE(spinUntil([&] { return !show->saver().isSaving(); }, 30000));
        const QFileInfo copy(path + "/Files/" + file->filenameInBundle());
        EXPECT_EQ(readFile(copy.filePath()).valueOr({}), "the film");
        EXPECT_EQ(copy.lastModified() == QFileInfo(film.fileName()).lastModified(), keepsTimes);
        EXPECT_EQ(file->ownCopy().toLocalFile(), copy.filePath()) << "so the next save need not copy it again";
        EXPECT_EQ(asked.size(), int(fails));
    }
    keepsTimes = true;
}

// Monday's show is saved as Tuesday's before its film is in.
TEST_F(Saving, AFilmComesIntoEachShowThatWasSavedWithIt) {
    const SilentVolume card;
    if (!card.isMounted()) GTEST_SKIP() << "no such volumes here";
    ASSERT_TRUE(writeFileAtomically(card.nearPath("film.png"), "the film"));
    const QUrl film = QUrl::fromLocalFile(card.path("film.png")), tuesday = QUrl::fromLocalFile(folder.filePath("Tue"));
    const struct {
        const char* text;
        bool isStored, isRemoved, isOpenAgain;
    } cases[] = {{"a stored show", true, false, false},
                 {"one that never was", false, false, false},
                 {"without the film on Tuesday", true, true, false},
                 {"Monday's is open again", true, false, true}};
    for (const auto& [text, isStored, isRemoved, isOpenAgain] : cases) {
        SCOPED_TRACE(text);
        const auto show = blank();
        if (isStored) {
            ASSERT_TRUE(storeShow(show, url, HYDocument::SaveAs));
        }
        card.stop();
        const auto file =
            show->fileRepository->addFileReferenceWithFileURL(film, HYFileReferenceModeCopiedIntoDocument);
        const Ref<HYSource> source = HYImageVideoSource::withFileReference(show, file);
        show->sourceRepository->insertSource(source);
        EXPECT_TRUE(spinUntil([&] { return isStored || !show->fileRepository->tempFolderURL().isEmpty(); }));
        std::vector<bool> saved;
        const auto note = [&](const Result<void>& result) { saved.push_back(bool(result)); };
        show->saver().save(url, isStored ? HYDocument::Save : HYDocument::SaveAs, note);
        EXPECT_TRUE(spinUntil([&] { return !stored(path)["fileReferences"].toList().isEmpty(); }, 30000));
        if (isRemoved) show->sourceRepository->removeSource(source);
        show->saver().save(tuesday, HYDocument::SaveAs, note);
        EXPECT_TRUE(spinUntil([&] { return show->fileURL() == tuesday; }, 30000));
        EXPECT_TRUE(show->saver().isSaving());
        const auto monday = isOpenAgain ? open(path) : nullptr;
        card.goOn();
        EXPECT_TRUE(spinUntil([&] { return !show->saver().isSaving(); }, 30000));
        EXPECT_EQ(saved, std::vector<bool>({true, true}));
        if (monday) {
            EXPECT_TRUE(spinUntil([&] { return !monday->saver().isSaving(); }, 30000));
            monday->close();
        }
        const auto filmIn = [&](const QUrl& place) {
            return readFile(place.toLocalFile() + "/Files/" + file->filenameInBundle()).valueOr("none");
        };
        EXPECT_EQ(filmIn(url), "the film");
        EXPECT_EQ(filmIn(tuesday), isRemoved ? "none" : "the film");
        EXPECT_EQ(show->fileURL(), tuesday);
        EXPECT_FALSE(show->isDocumentEdited());
        show->close();
        ASSERT_TRUE(removeItem(path) && removeItem(tuesday.toLocalFile()));
    }
    EXPECT_EQ(asked, QStringList());
}

// Monday's share stops to answer, and comes back later.
TEST_F(Saving, AFilmIsCopiedIntoEachShowWhateverTheOthersDiskDoes) {
    const SilentVolume card, share;
    if (!card.isMounted() || !share.isMounted()) GTEST_SKIP() << "no such volumes here";
    ASSERT_TRUE(writeFileAtomically(card.nearPath("film.png"), "the film"));
    const QUrl monday = QUrl::fromLocalFile(share.path("Monday.hyshow"));
    const auto show = blank();
    ASSERT_TRUE(storeShow(show, monday, HYDocument::SaveAs));
    card.stop();
    const auto file = show->fileRepository->addFileReferenceWithFileURL(QUrl::fromLocalFile(card.path("film.png")),
                                                                        HYFileReferenceModeCopiedIntoDocument);
    show->sourceRepository->insertSource(HYImageVideoSource::withFileReference(show, file));
    QStringList saved;
    const auto save = [&](const QUrl& place, HYDocument::SaveOperation operation) {
        show->saver().save(place, operation, [&saved, name = place.fileName()](const Result<void>& result) {
            saved.append(result ? name : "failed");
        });
    };
    const auto filmIn = [&](const QString& package) {
        return readFile(package + "/Files/" + file->filenameInBundle()).valueOr("none");
    };
    save(monday, HYDocument::Save);
    EXPECT_TRUE(show->saver().finishWriting());
    endTurn();
    share.stop();
    save(url, HYDocument::SaveAs);
    EXPECT_TRUE(spinUntil([&] { return show->fileURL() == url; }, 30000));
    card.goOn();
    EXPECT_TRUE(spinUntil([&] { return !saved.isEmpty(); }, 30000));
    EXPECT_EQ(saved, QStringList("News.hyshow"));
    EXPECT_EQ(filmIn(path), "the film");
    EXPECT_TRUE(spinUntil([&] { return show->saver().diskSilence() > briefPatience; }))
        << "who closes the show is told";
    share.goOn();
    EXPECT_TRUE(spinUntil([&] { return !show->saver().isSaving(); }, 30000));
    EXPECT_EQ(saved, QStringList({"News.hyshow", "Monday.hyshow"}));
    EXPECT_EQ(filmIn(share.nearPath("Monday.hyshow")), "the film");
    EXPECT_EQ(asked, QStringList());

    saved.clear();
    share.stop();
    save(QUrl::fromLocalFile(share.path("Later.hyshow")), HYDocument::SaveAs);
    EXPECT_TRUE(spinUntil([&] { return show->saver().diskSilence() > briefPatience; }, 30000));
    save(url, HYDocument::Save);
    share.goOn();
    EXPECT_TRUE(spinUntil([&] { return saved.size() == 2; }, 30000));
    EXPECT_EQ(saved, QStringList({"Later.hyshow", "News.hyshow"})) << "a disk that was busy for a moment";
    EXPECT_EQ(show->displayName(), "Later");
}

TEST_F(Saving, AShowThatWasMovedAwayDoesNotComeBackWithNothingButItsFilm) {
    storeNewsShow();
    const auto show = open(path);
    const QString trash = folder.filePath("Trash/files");
    ASSERT_TRUE(QDir().mkpath(trash));
    (void)saveWithFilm(show, folder.filePath("film.png"));
    ASSERT_TRUE(moveItem(path, trash + "/News.hyshow"));
    mayFlush = true;
    EXPECT_TRUE(spinUntil([&] { return !show->saver().isSaving(); }, 30000));
    EXPECT_FALSE(QFileInfo::exists(path));
    EXPECT_TRUE(show->isDocumentEdited());
    EXPECT_EQ(asked, QStringList("The document \"News\" could not be saved."));
    EXPECT_TRUE(saves(show));
    EXPECT_EQ(QDir(path + "/Files").entryList(QDir::Files).size(), 3);
}

TEST_F(Saving, AShowThatIsMovedWhileItsFilesAreExchangedIsSavedWhereItIs) {
    movedFrom = path;
    movedTo = folder.filePath("Later.hyshow");
    movedThere = folder.filePath("Other.hyshow");
    // After the first file, and right before the last.
    for (const QString& moment : {path, QStringLiteral("/News.hyshow/Document.plist")}) {
        for (const bool isReplaced : {false, true}) { // as by who keeps a copy of each day
            SCOPED_TRACE(qPrintable(moment + (isReplaced ? ", replaced" : "")));
            storeNewsShow();
            ASSERT_TRUE(!isReplaced || copyItem(path, movedThere));
            const QByteArray other = ShowPackage(movedThere).fingerprint();
            const auto show = open(path);
            show->remoteDataStore = QVariantMap{{"words", "changed"}};
            movedAt = moment;
            isToMove = true;
            EXPECT_TRUE(saves(show));
            ASSERT_FALSE(isToMove);
            EXPECT_EQ(ShowPackage(path).fingerprint(), other);
            EXPECT_EQ(QFileInfo::exists(path), isReplaced);
            EXPECT_EQ(show->fileURL().toLocalFile(), movedTo);
            show->close();
            const auto saved = open(movedTo);
            EXPECT_EQ(saved->layers->layers().size(), 3);
            EXPECT_EQ(saved->remoteDataStore().value("words"), "changed");
            saved->close();
            ASSERT_TRUE(removeItem(movedTo));
        }
    }
    EXPECT_EQ(asked, QStringList());
}

TEST_F(Saving, WhatTakesThePlaceOfAShowThatIsRemovedMeanwhileIsNotTouchedWithoutAQuestion) {
    movedAt = movedFrom = path;
    movedTo = folder.filePath("Removed.hyshow");
    movedThere = folder.filePath("Other.hyshow");
    const auto another = blank();
    ASSERT_TRUE(storeShow(another, QUrl::fromLocalFile(movedThere), HYDocument::SaveAs));
    another->close();
    const QByteArray other = ShowPackage(movedThere).fingerprint();
    storeNewsShow();
    const auto show = open(path);
    show->remoteDataStore = QVariantMap{{"words", "changed"}};
    answers = {"Cancel"};
    isToMove = isToRemove = true;
    EXPECT_FALSE(saves(show));
    ASSERT_FALSE(isToMove);
    EXPECT_EQ(asked, QStringList("The document \"News\" has been changed by another program."));
    EXPECT_EQ(ShowPackage(path).fingerprint(), other);
    EXPECT_TRUE(show->isDocumentEdited());
}

// As on a spare computer, to which a newer copy of the show comes.
TEST_F(Saving, WhatAnotherProgramSavesIsOfferedToTheOpenShow) {
    storeNewsShow();
    const auto show = open(path);
    editStored([](QVariantMap& document) { document["remoteDataStore"] = QVariantMap{{"words", "newer"}}; });
    const auto troubles = show->showController->troubles();
    ASSERT_TRUE(spinUntil([&] { return troubles->gravest().remedy == "Revert to Saved"; }, 30000));
    troubles->gravest().mend();
    ASSERT_TRUE(spinUntil([&] { return show->isClosed(); }, 30000));
    EXPECT_EQ(controller.documents().value(0)->remoteDataStore().value("words"), "newer");
    EXPECT_EQ(asked, QStringList());
}

// In the file manager, before the show has looked for its package again or after.
TEST_F(Saving, AFilmComesIntoAShowThatIsRenamedWhileItIsCopied) {
    const QString later = folder.filePath("Later.hyshow");
    for (const bool isSeenBefore : {false, true}) {
        SCOPED_TRACE(isSeenBefore);
        storeNewsShow();
        const auto show = open(path);
        const auto file = saveWithFilm(show, folder.filePath("film.png"));
        ASSERT_TRUE(moveItem(path, later));
        const auto isSeen = [&] { return show->fileURL().toLocalFile() == later; };
        EXPECT_TRUE(!isSeenBefore || spinUntil(isSeen));
        mayFlush = true;
        EXPECT_TRUE(spinUntil([&] { return isSeen() && !show->saver().isSaving(); }, 30000));
        const QString copy = later + "/Files/" + file->filenameInBundle();
        EXPECT_EQ(readFile(copy).valueOr("none"), "the film");
        EXPECT_EQ(placeIn(later, *file), copy);
        EXPECT_EQ(asked, QStringList());
        show->close();
        ASSERT_TRUE(removeItem(later));
    }
}

// As on a stick that has room for all but the film.
TEST_F(Saving, AShowWhoseFilmDoesNotFitIsNotSaved) {
    const SilentVolume card;
    if (!card.isMounted()) GTEST_SKIP() << "no such volumes here";
    ASSERT_TRUE(writeFileAtomically(card.nearPath("film.png"), "the film"));
    const auto show = blank();
    card.stop();
    const auto file = show->fileRepository->addFileReferenceWithFileURL(QUrl::fromLocalFile(card.path("film.png")),
                                                                        HYFileReferenceModeCopiedIntoDocument);
    show->sourceRepository->insertSource(HYImageVideoSource::withFileReference(show, file));
    EXPECT_TRUE(spinUntil([&] { return !show->fileRepository->tempFolderURL().isEmpty(); }));
    std::optional<bool> saved;
    show->saver().save(url, HYDocument::SaveAs, [&](const Result<void>& result) { saved = bool(result); });
    EXPECT_TRUE(spinUntil([&] { return show->fileURL() == url; }, 30000));
    knowsLinks = canFlush = false;
    card.goOn();
    EXPECT_TRUE(spinUntil([&] { return saved.has_value(); }, 30000));
    knowsLinks = canFlush = true;
    EXPECT_EQ(saved, false);
    EXPECT_TRUE(show->isDocumentEdited());
    EXPECT_TRUE(saves(show));
    EXPECT_EQ(readFile(path + "/Files/" + file->filenameInBundle()).valueOr({}), "the film");
}

TEST_F(Saving, WhoCantWaitForAFilmClosesTheShowAndKeepsACopy) {
    storeNewsShow();
    for (const bool ignoresChanges : {false, true}) {
        auto show = open(path);
        show->showController->showSettings->ignoreChangesWhenClosingDocument = ignoresChanges;
        UserDefaults::standard().setValue("HYUserDefaultsEnableKioskMode", ignoresChanges);
        (void)saveWithFilm(show, folder.filePath("film.png"));
        QWidget window;
        show->setWidget(&window);
        window.show();
        show->startShow();
        asked.clear();
        answers = {"Cancel", "Close and Keep a Copy", "Close Document"};
        EXPECT_FALSE(closes(show));
        EXPECT_TRUE(closes(show));
        mayFlush = true;
        EXPECT_EQ(asked, QStringList({"Saving \"News\"…", "Saving \"News\"…", "The show is live."}));
        const Weak<HYDocument> closed = std::exchange(show, nullptr);
        EXPECT_TRUE(spinUntil([&] { return closed.expired(); })); // the save is over
        const auto left = RecoveryCopy::left();
        EXPECT_EQ(left.size(), 1) << ignoresChanges;
        for (const RecoveryCopy& copy : left) copy.remove();
    }
    UserDefaults::standard().setValue("HYUserDefaultsEnableKioskMode", false);
}

TEST_F(Saving, AQuitThatIsCancelledAtAnotherShowGivesUpNoFilm) {
    storeNewsShow();
    auto show = open(path);
    const auto other = blank();
    other->remoteDataStore = QVariantMap{{"words", "changed"}};
    const auto file = saveWithFilm(show, folder.filePath("film.png"));
    QWidget window;
    show->setWidget(&window);
    window.show();
    answers = {"Quit and Keep a Copy", "Cancel"};
    EXPECT_FALSE(answerOf([&](auto then) { Departure::review(then); }));
    EXPECT_EQ(asked.size(), 2);
    EXPECT_TRUE(show->saver().isSaving());
    mayFlush = true;
    EXPECT_TRUE(spinUntil([&] { return !show->saver().isSaving(); }, 30000));
    EXPECT_EQ(placeIn(path, *file), path + "/Files/" + file->filenameInBundle());

    // Nor a later save, when the computer is shut down meanwhile.
    show->showController->showSettings->ignoreChangesWhenClosingDocument = true;
    UserDefaults::standard().setValue("HYUserDefaultsEnableKioskMode", true);
    std::optional<bool> isSaved;
    show->saver().save(url, HYDocument::Save, [&](const Result<void>& saved) { isSaved = bool(saved); });
    other->close();
    Departure::keepChanges();
    Departure::stopAllOutputs();
    Departure::closeAll();
    UserDefaults::standard().setValue("HYUserDefaultsEnableKioskMode", false);
    EXPECT_TRUE(spinUntil([&] { return isSaved.has_value(); }, 30000));
    EXPECT_EQ(isSaved, true);
    show = nullptr;
    endTurn();
    EXPECT_TRUE(RecoveryCopy::left().isEmpty());
}

TEST_F(Saving, ACopyThatIsKeptForAQuitHasAllThatWasChangedUntilThen) {
    storeNewsShow();
    auto show = open(path);
    const auto other = blank();
    other->remoteDataStore = QVariantMap{{"words", "changed"}};
    (void)saveWithFilm(show, folder.filePath("film.png"));
    QWidget window;
    show->setWidget(&window);
    window.show();
    answers = {"Quit and Keep a Copy", "Don't Save"};
    const auto answerer = Alert::setAnswerer({});
    Alert::setAnswerer([&](Alert& alert) {
        if (asked.size() == 1) show->remoteDataStore = QVariantMap{{"words", "while the other show is asked about"}};
        return answerer(alert);
    });
    EXPECT_TRUE(answerOf([&](auto then) { Departure::review(then); }));
    EXPECT_EQ(asked.size(), 2);
    Departure::stopAllOutputs();
    Departure::closeAll();
    const QVariant words = show->remoteDataStore();
    mayFlush = true;
    const Weak<HYDocument> closed = std::exchange(show, nullptr);
    EXPECT_TRUE(spinUntil([&] { return closed.expired(); })); // the save is over
    const auto left = RecoveryCopy::left();
    ASSERT_EQ(left.size(), 1);
    EXPECT_EQ(stored(left.first().package.path())["remoteDataStore"], words);
    left.first().remove();
}

TEST_F(Saving, WhatIsChangedUntilTheFilmIsInIsNotLostToARevertOrQuit) {
    storeNewsShow();
    const auto show = open(path);
    (void)saveWithFilm(show, folder.filePath("film.png"));
    show->perform("revertDocumentToSaved:", {});
    EXPECT_FALSE(spinUntil([&] { return !asked.isEmpty(); }, 500)) << "the user could go on editing after the answer";
    show->remoteDataStore = QVariantMap{{"words", "meanwhile"}};
    std::optional<bool> mayQuit;
    Departure::review([&](bool may) { mayQuit = may; });
    answers = {"Cancel"};
    mayFlush = true;
    EXPECT_TRUE(spinUntil([&] { return mayQuit.has_value(); }, 30000));
    EXPECT_EQ(mayQuit, false);
    EXPECT_EQ(asked, QStringList("Do you want to save the changes made to the document \"News\"?"));
    EXPECT_FALSE(show->isClosed());
}

// Saved as another, which is reverted before the film is in the first.
TEST_F(Saving, RevertingWaitsUntilTheFormerShowHasItsFilm) {
    storeNewsShow();
    const auto show = open(path);
    const auto file = saveWithFilm(show, folder.filePath("film.png"));
    const QUrl later = QUrl::fromLocalFile(folder.filePath("Later.hyshow"));
    show->saver().save(later, HYDocument::SaveAs, [](const Result<void>&) {});
    EXPECT_TRUE(spinUntil([&] { return show->fileURL() == later; }, 30000));
    answers = {"Revert"};
    show->perform("revertDocumentToSaved:", {});
    EXPECT_FALSE(spinUntil([&] { return show->isClosed(); }, 1000));
    mayFlush = true;
    EXPECT_TRUE(spinUntil([&] { return show->isClosed(); }, 30000));
    for (const QString& package : {path, later.toLocalFile()})
        EXPECT_EQ(placeIn(package, *file), package + "/Files/" + file->filenameInBundle());
}

TEST_F(Saving, AFilmThatNobodyWantsWhileItsDiskWritesItDoesNotStay) {
    storeNewsShow();
    const auto files = [&] { return QDir(path + "/Files").entryList(QDir::Files | QDir::Hidden).size(); };
    for (const bool closes : {false, true}) {
        const auto show = open(path);
        (void)beginToCopy(show, folder.filePath("film.png"));
        if (closes)
            show->close();
        else
            EXPECT_TRUE(storeShow(show, url, HYDocument::Save));
        EXPECT_EQ(files(), 3);
        mayFlush = true;
        EXPECT_TRUE(spinUntil([&] { return files() == 2; })) << closes;
        show->close();
    }
}

TEST_F(Saving, ARevertedShowWaitsForItsFilmsToo) {
    storeNewsShow();
    const auto show = open(path);
    const auto file = saveWithFilm(show, folder.filePath("film.png"));
    const auto again = await([&](auto done) { controller.revertDocument(show, done); });
    EXPECT_TRUE(again->saver().isSaving());
    mayFlush = true;
    EXPECT_TRUE(spinUntil([&] { return !again->saver().isSaving(); }, 30000));
    EXPECT_EQ(readFile(path + "/Files/" + file->filenameInBundle()).valueOr({}), "the film");
    EXPECT_FALSE(again->isDocumentEdited());
    EXPECT_EQ(asked, QStringList());
}

// When a show closes, only that film goes which it has put into its package, and of which nobody else can know.
TEST_F(Saving, OnlyFilmsThatNobodyCanNeedGoWhenTheShowCloses) {
    storeNewsShow();
    const auto films = [&] { return QDir(path + "/Files").entryList(QDir::Files); };
    const QStringList before = films();
    const QTemporaryDir elsewhere;
    const QUrl film = QUrl::fromLocalFile(elsewhere.filePath("Added.png"));
    ASSERT_TRUE(QFile::copy(path + "/Files/" + before.first(), film.toLocalFile()));
    const auto remainsAfter = [&](auto use) {
        const auto show = open(path);
        const auto file =
            show->fileRepository->addFileReferenceWithFileURL(film, HYFileReferenceModeCopiedIntoDocument);
        const Ref<HYSource> added = HYImageVideoSource::withFileReference(show, file);
        show->sourceRepository->insertSource(added);
        EXPECT_TRUE(spinUntil([&] { return films().contains(file->filenameInBundle()); }));
        EXPECT_TRUE(spinUntil([&] { return file->fileStatus() == HYFileStatusFound; }));
        use(show, added);
        show->close();
        HYFileRepository::finishRemoving();
        return films().contains(file->filenameInBundle());
    };
    EXPECT_FALSE(remainsAfter([](const auto&, const auto&) {}));
    EXPECT_EQ(films(), before);
    EXPECT_TRUE(remainsAfter([](const auto&, const auto& added) { (void)added->pasteboardPropertyList(); }));
    EXPECT_TRUE(remainsAfter([](const auto& show, const auto&) { EXPECT_TRUE(show->recovery().keep()); }));
    EXPECT_TRUE(remainsAfter([&](const auto& show, const auto& added) { // somebody may have opened it in between
        EXPECT_TRUE(storeShow(show, url, HYDocument::Save));
        show->sourceRepository->removeSource(added);
        EXPECT_TRUE(storeShow(show, url, HYDocument::Save));
    }));
    EXPECT_TRUE(shows(*open(path), Qt::blue));
}

TEST_F(Saving, AShowFollowsItsPackageAndIsBroughtBackFromTheTrash) {
    storeNewsShow();
    const auto show = open(path);
    const QString renamed = folder.filePath("Later.hyshow"), trash = folder.filePath("Trash/files");
    ASSERT_TRUE(moveItem(path, renamed));
    ASSERT_TRUE(spinUntil([&] { return show->fileURL() == QUrl::fromLocalFile(renamed); }));
    EXPECT_EQ(show->displayName(), "Later");
    show->showController->showMetadata->title = "Changed";
    ASSERT_TRUE(saves(show));
    EXPECT_FALSE(QFileInfo::exists(path));
    EXPECT_EQ(QDir(renamed + "/Files").entryList(QDir::Files).size(), 2);

    ASSERT_TRUE(moveItem(renamed, path));
    ASSERT_TRUE(saves(show)) << "before anybody has looked where it is";
    EXPECT_EQ(show->fileURL(), url);
    EXPECT_FALSE(QFileInfo::exists(renamed));
    EXPECT_EQ(QDir(path + "/Files").entryList(QDir::Files).size(), 2);

    ASSERT_TRUE(QDir().mkpath(trash) && moveItem(path, trash + "/Later.hyshow"));
    ASSERT_TRUE(spinUntil([&] { return show->fileRepository->documentURL().toLocalFile().startsWith(trash); }));
    ASSERT_TRUE(saves(show));
    ASSERT_TRUE(removeItem(trash));
    show->close();
    EXPECT_TRUE(shows(*open(path), Qt::blue));
    EXPECT_EQ(asked, QStringList());
}

// By who tidies up in the file manager, and empties the trash later.
TEST_F(Saving, AShowThatWasDeletedIsNotClosedWithoutAQuestion) {
    storeNewsShow();
    const QString other = folder.filePath("Other.hyshow"), trash = folder.filePath("Trash/files"),
                  films = folder.filePath("Films.hyshow");
    ASSERT_TRUE(copyItem(path, other) && copyItem(path, films) && QDir().mkpath(trash));
    const auto show = open(path), replaced = open(other), withoutDocument = open(films);
    EXPECT_FALSE(show->isDocumentEdited());
    // A newer one comes there file by file, as from a spare computer.
    ASSERT_TRUE(moveItem(other, trash + "/Other.hyshow") && QDir().mkdir(other));
    ASSERT_TRUE(moveItem(path, trash + "/News.hyshow"));
    ASSERT_TRUE(QFile::remove(films + "/Document.plist")); // as a sync client does it that leaves out films
    const auto troubles = show->showController->troubles();
    ASSERT_TRUE(spinUntil([&] { return troubles->gravest().remedy == "Save"; }, 30000));
    EXPECT_TRUE(spinUntil([&] { return withoutDocument->saver().isDeleted(); }, 30000));
    EXPECT_FALSE(spinUntil([&] { return replaced->saver().isDeleted(); }, 3500));
    answers = {"Save"};
    EXPECT_TRUE(closes(show));
    EXPECT_EQ(asked, QStringList("Do you want to save the changes made to the document \"News\"?"));
    ASSERT_TRUE(removeItem(trash));
    EXPECT_TRUE(shows(*open(path), Qt::blue));
}

TEST_F(Saving, AShowStaysWhereItIsWhenItsDiskWasPulledOut) {
    SilentVolume disk;
    if (!disk.isMounted()) GTEST_SKIP() << "no such volumes here";
    storeNewsShow();
    const QString far = disk.path("Far.hyshow");
    ASSERT_TRUE(copyItem(path, disk.nearPath("Far.hyshow")));
    const auto show = open(far);
    disk.pullOut();
    (void)spinUntil([] { return false; }, 1500);
    show->showController->showMetadata->title = "Changed";
    EXPECT_FALSE(saves(show));
    EXPECT_FALSE(QFileInfo::exists(far)); // it would lie below the disk when that is back
    EXPECT_TRUE(show->isDocumentEdited());
    disk.plugIn();
    (void)spinUntil([] { return false; }, 1500);
    EXPECT_EQ(show->fileURL(), QUrl::fromLocalFile(far));
    ASSERT_TRUE(saves(show));
    const QString renamed = disk.path("Later.hyshow");
    ASSERT_TRUE(moveItem(far, renamed));
    EXPECT_TRUE(spinUntil([&] { return show->fileURL() == QUrl::fromLocalFile(renamed); }));
    EXPECT_TRUE(shows(*show, Qt::blue));
}

TEST_F(Saving, AShowIsCalledAsItsPackageUnlessItHasANameOfItsOwn) {
    const auto pathOf = [&](const QString& name) { return folder.filePath(name + ".hyshow"); };
    const auto titleOf = [](const Ref<HYDocument>& show) {
        return show->showController->showMetadata->displayShowTitle();
    };
    const auto titleAfterSaveAs = [&](const Ref<HYDocument>& show, const QString& name) {
        EXPECT_TRUE(storeShow(show, QUrl::fromLocalFile(pathOf(name)), HYDocument::SaveAs));
        return titleOf(show);
    };
    storeNewsShow();
    // Before 29 December 2026 each show has stored its package's name.
    editStored([](QVariantMap& document) {
        QVariantMap state = document["documentState"].toMap(), controller = state["showController"].toMap();
        controller["showMetadata"] = QVariantMap{{"title", "News"}};
        state["showController"] = controller;
        document["documentState"] = state;
    });
    const auto older = open(path);
    ASSERT_TRUE(moveItem(path, pathOf("Renamed")));
    EXPECT_TRUE(spinUntil([&] { return titleOf(older) == "Renamed"; }));
    EXPECT_EQ(titleAfterSaveAs(older, "First"), "First");
    ASSERT_TRUE(copyItem(pathOf("First"), pathOf("Copied")));
    const auto copied = open(pathOf("Copied"));
    EXPECT_EQ(titleOf(copied), "Copied");
    copied->showController->showMetadata->title = "Evening";
    EXPECT_EQ(titleAfterSaveAs(copied, "Second"), "Evening");
    copied->close();
    EXPECT_EQ(titleOf(open(pathOf("Second"))), "Evening");
}

TEST_F(Saving, WithoutLinksOnlyNewMediaAreCopied) {
    storeNewsShow();
    knowsLinks = false;
    const auto show = open(path);
    const auto media = [&] { return QDir(path + "/Files").entryInfoList(QDir::Files, QDir::Name); };
    const QFileInfo before = media().value(0);
    ASSERT_TRUE(linkItem(before.filePath(), "").error().is(PosixErrorDomain, EPERM));
    QFile held(before.filePath());
    ASSERT_TRUE(held.open(QFile::ReadOnly));

    const auto added = addPicture(show, "Added", {8, 8}, Qt::red);
    show->showController->showMetadata->title = "Later";
    ASSERT_TRUE(storeShow(show, url, HYDocument::Save));
    EXPECT_EQ(media().size(), 3);
    EXPECT_TRUE(isSameItem(before.filePath(), "/proc/self/fd/" + QString::number(held.handle())));
    show->sourceRepository->removeSource(added);
    ASSERT_TRUE(storeShow(show, url, HYDocument::Save));
    EXPECT_EQ(media().size(), 3); // for undo
    knowsLinks = true;
    show->close();
    const auto again = open(path);
    EXPECT_EQ(again->showController->showMetadata->title(), "Later");
    EXPECT_TRUE(shows(*again, Qt::blue));
}

TEST_F(Saving, WithoutLinksFilmsArePlayedFromThePackageAndCanBeTakenBack) {
    storeNewsShow();
    knowsLinks = false;
    const auto show = open(path);
    ASSERT_TRUE(shows(*show, Qt::blue));
    const auto sources = show->sourceRepository->sources();
    const auto film = std::ranges::find_if(sources, [](const auto& each) { return each->name() == "Studio"; });
    ASSERT_NE(film, sources.end());
    show->sourceRepository->removeSource(*film);
    endTurn();
    ASSERT_TRUE(storeShow(show, url, HYDocument::Save));
    show->undoManager()->undo();
    EXPECT_TRUE(shows(*show, Qt::blue));
    ASSERT_TRUE(storeShow(show, url, HYDocument::Save));
    knowsLinks = true;
    show->close();
    EXPECT_TRUE(shows(*open(path), Qt::blue));
}

TEST_F(Saving, WhatSomebodyElseHasSavedMeanwhileIsNotReplacedWithoutAQuestion) {
    storeNewsShow();
    const auto show = open(path);
    editStored([](QVariantMap& document) { document["theirs"] = 1; });
    show->showController->showMetadata->title = "Ours";
    answers = {"Cancel", "Save Anyway"};
    EXPECT_FALSE(saves(show));
    EXPECT_EQ(stored(path)["theirs"], 1);
    EXPECT_TRUE(saves(show));
    EXPECT_FALSE(stored(path).contains("theirs"));
    EXPECT_TRUE(saves(show));
    EXPECT_EQ(asked, QStringList(2, "The document \"News\" has been changed by another program."));
}

TEST_F(Saving, ASaveThatWaitedForSaveAsLeavesTheOldShowAlone) {
    storeNewsShow();
    const QVariantMap before = stored(path);
    const auto show = open(path);
    show->showController->showMetadata->title = "Changed";
    chosenPath = folder.filePath("Later.hyshow");
    show->perform("saveDocumentAs:", {});
    hearAnswers(); // the other place is chosen, but not yet written
    EXPECT_TRUE(saves(show));
    EXPECT_EQ(show->displayName(), "Later");
    EXPECT_EQ(RecentShows::urls().value(0), show->fileURL());
    EXPECT_EQ(stored(path), before);
    EXPECT_EQ(asked, QStringList());
}

TEST_F(Saving, ASaveMayBeginWhileTheUserIsToldOfAnother) {
    storeNewsShow();
    const auto show = open(path), other = blank();
    chosenPath = folder.filePath("Other.hyshow");
    ASSERT_TRUE(saves(other, HYDocument::SaveAs));
    Alert::setAnswerer([&](Alert&) {
        show->showController->showMetadata->title = "Meanwhile";
        show->perform("saveDocument:", {});
        return Alert::FirstButton;
    });
    EXPECT_FALSE(saves(show, HYDocument::SaveAs));
    ASSERT_TRUE(spinUntil([&] { return !show->saver().isSaving(); }, 30000));
    const QVariantMap written = stored(path)["documentState"].toMap()["showController"].toMap();
    EXPECT_EQ(written["showMetadata"].toMap()["title"], "Meanwhile");
}

TEST_F(Saving, ACopyInItsOwnPlaceIsTheShowItself) {
    storeNewsShow();
    const auto show = open(path);
    const int identifier = show->uniqueIdentifier();
    chosenPath = path;
    for (const auto operation : {HYDocument::SaveTo, HYDocument::SaveAs, HYDocument::Save}) {
        show->changes().setStored(std::nullopt);
        EXPECT_TRUE(saves(show, operation));
        EXPECT_FALSE(show->isDocumentEdited());
        EXPECT_EQ(stored(path)["uniqueIdentifier"].toInt(), identifier);
    }
    EXPECT_EQ(asked, QStringList()); // whether somebody else has changed it
}

TEST_F(Saving, ANewShowReplacesWhateverTheUserHasChosen) {
    storeNewsShow();
    chosenPath = path;
    EXPECT_TRUE(saves(blank()));
    EXPECT_EQ(asked, QStringList()); // the panel has asked already
}

// Else a power failure could leave nothing there.
TEST_F(Saving, ANewShowIsWrittenThroughToTheDiskAlsoInAFolderThatIsALink) {
    const QString real = folder.filePath("Real"), link = folder.filePath("Link");
    ASSERT_TRUE(QDir().mkdir(real) && QFile::link(real, link));
    awaitedPath = real;
    isAwaited = true;
    ASSERT_TRUE(storeShow(blank(), QUrl::fromLocalFile(link + "/News.hyshow"), HYDocument::SaveAs));
    EXPECT_FALSE(isAwaited);
}

TEST_F(Saving, WhatIsChangedWhileAClosingShowIsSavedIsAskedAboutToo) {
    storeNewsShow();
    const auto show = open(path);
    show->remoteDataStore = QVariantMap{{"words", "before"}};
    const auto token = show->undo->isEdited.observe(show.get(), [&](bool isEdited) {
        if (!isEdited && asked.size() == 1)
            Queue::main().async([&] { show->remoteDataStore = QVariantMap{{"words", "meanwhile"}}; });
    });
    answers = {"Save", "Cancel"};
    EXPECT_FALSE(closes(show));
    EXPECT_EQ(asked, QStringList(2, "Do you want to save the changes made to the document \"News\"?"));
}

TEST_F(Saving, ANameThatTheDiskCantStoreIsToldAsTheReason) {
    const auto show = blank();
    takesAllNames = false;
    const auto saved = storeShow(show, QUrl::fromLocalFile(folder.filePath("Derby 18:30.hyshow")), HYDocument::SaveAs);
    takesAllNames = true;
    EXPECT_TRUE(saved.error().localizedDescription().contains("can't store this name"));
    EXPECT_TRUE(show->fileURL().isEmpty());
}

// No file may grow beyond a size, which makes each write of a save fail in its turn, as on a full disk.
TEST_F(Saving, WithoutRoomTheOldShowStays) {
    storeNewsShow();
    const QVariantMap before = stored(path);
    const auto show = open(path);
    show->remoteDataStore = QVariantMap{{"large", QByteArray(1 << 20, 'x')}};
    show->showController->showMetadata->title = "Changed";
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit usual;
    getrlimit(RLIMIT_FSIZE, &usual);
    for (const rlim_t room : {0, 450, 1500, 8000, 500000}) {
        const rlimit tight{room, usual.rlim_max};
        setrlimit(RLIMIT_FSIZE, &tight);
        const bool isSaved = saves(show);
        setrlimit(RLIMIT_FSIZE, &usual);
        std::clearerr(stderr);
        EXPECT_FALSE(isSaved) << room;
        EXPECT_EQ(stored(path), before) << room;
        EXPECT_EQ(QDir(path + "/Files").entryList(QDir::Files).size(), 2) << room;
    }
    EXPECT_EQ(asked, QStringList(5, "The document \"News\" could not be saved."));
    EXPECT_TRUE(show->isDocumentEdited());
    EXPECT_TRUE(show->undoManager()->canUndo());
    EXPECT_TRUE(saves(show));
}

TEST_F(Saving, AShareThatStopsToAnswerHoldsNobodyUp) {
    const SilentVolume share;
    if (!share.isMounted()) GTEST_SKIP() << "no such volumes here";
    const QUrl place = QUrl::fromLocalFile(share.path("News.hyshow"));
    const auto show = newsShow();
    ASSERT_TRUE(storeShow(show, place, HYDocument::SaveAs));
    show->showController->showMetadata->title = "Changed";
    share.stop();
    answers = {"Save", "Cancel"};
    EXPECT_FALSE(closes(show));
    EXPECT_EQ(asked.value(1), "The document \"News\" is not saved yet, since a disk doesn't answer.");
    share.goOn();
    ASSERT_TRUE(spinUntil([&] { return !show->saver().isSaving(); }, 120000));
    const QVariantMap written = stored(share.nearPath("News.hyshow"))["documentState"].toMap();
    EXPECT_EQ(written["showController"].toMap()["showMetadata"].toMap()["title"], "Changed");

    show->showController->showMetadata->title = "Changed again";
    share.stop();
    show->saveDocument();
    ASSERT_TRUE(spinUntil([&] { return show->saver().diskSilence() > briefPatience; }, 30000));
    EXPECT_TRUE(storeShow(show, url, HYDocument::SaveTo)) << "on another disk";
    endTurn();
    EXPECT_EQ(asked.mid(2), QStringList({"The document \"News\" could not be saved.",
                                         "One or more media files couldn't be saved to the document bundle."}));
    asked.clear();
    share.goOn();

    show->saveDocument();
    share.stop();
    show->close();
    share.goOn();
    ASSERT_TRUE(spinUntil([&] { return !show->saver().isSaving(); }, 120000));
    endTurn();
    EXPECT_EQ(asked, QStringList()) << "the media are there until the save has ended";
}

TEST_F(Saving, AShareThatIsOnlySlowIsWaitedFor) {
    const SilentVolume share;
    if (!share.isMounted()) GTEST_SKIP() << "no such volumes here";
    const auto show = newsShow();
    ASSERT_TRUE(storeShow(show, QUrl::fromLocalFile(folder.filePath("Before.hyshow")), HYDocument::SaveAs));
    isFlushing = mayFlush = false;
    chosenPath = share.path("News.hyshow");
    show->saveDocument(HYDocument::SaveAs);
    EXPECT_TRUE(spinUntil([] { return isFlushing.load(); }, 30000));
    isSlow = true;
    show->saveDocument();
    const QDeadlineTimer end((ShowSaver::LongestSilence + 1) * 1000);
    EXPECT_TRUE(spinUntil([&] { return end.hasExpired() || !asked.isEmpty(); }, 30000));
    isSlow = false;
    mayFlush = true;
    EXPECT_TRUE(spinUntil([&] { return !show->saver().isSaving(); }, 30000));
    EXPECT_EQ(show->fileURL().toLocalFile(), chosenPath);
    EXPECT_EQ(asked, QStringList());
}

// A file lies where the folder with their key would be made.
TEST_F(Saving, PasswordsThatWillBeMissingAreTold) {
    const auto show = newsShow();
    const QString secrets = applicationSupportFolder() + "/Secrets";
    (void)removeItem(secrets);
    ASSERT_TRUE(writeFileAtomically(secrets, ""));
    ASSERT_FALSE(SealedTexts().seal({{"password", "hunter2"}}).isEmpty());
    ASSERT_TRUE(storeShow(show, url, HYDocument::SaveAs));
    EXPECT_TRUE(spinUntil([&] { return !asked.isEmpty(); }, 30000));
    EXPECT_EQ(asked, QStringList("Passwords and stream keys couldn't be saved."));

    ASSERT_TRUE(removeItem(secrets));
    ASSERT_TRUE(storeShow(show, url, HYDocument::Save));
    EXPECT_TRUE(SealedTexts::settle());
    endTurn();
    EXPECT_EQ(asked.size(), 1);
}

// What the next test starts and kills.
TEST_F(Saving, DISABLED_SavesUntilItIsKilled) {
    const auto show = open(qEnvironmentVariable("VELA_SHOW_TO_SAVE"));
    for (int count = 1; count < 10000; ++count) {
        show->remoteDataStore = QVariantMap{{"count", count}};
        ASSERT_TRUE(storeShow(show, show->fileURL(), HYDocument::Save));
        std::printf("saved %d\n", count);
        std::fflush(stdout);
    }
}

TEST_F(Saving, AKillAtAnyMomentLeavesAWholeShow) {
    storeNewsShow();
    qputenv("VELA_SHOW_TO_SAVE", path.toLocal8Bit());
    for (const int microseconds : {0, 700, 1900, 4300, 9100, 17000, 31000, 59000}) {
        QProcess saver;
        saver.start(QCoreApplication::applicationFilePath(),
                    {"--gtest_also_run_disabled_tests", "--gtest_filter=*SavesUntil*"});
        QByteArray output;
        while (!(output += saver.readAll()).contains("saved 1\n")) ASSERT_TRUE(saver.waitForReadyRead(120000));
        std::this_thread::sleep_for(std::chrono::microseconds(microseconds));
        saver.kill();
        saver.waitForFinished(-1);
        const auto done = (output + saver.readAll()).count("saved ");

        const auto show = open(path);
        ASSERT_TRUE(show) << microseconds;
        EXPECT_GE(show->remoteDataStore()["count"].toInt(), done);
        EXPECT_EQ(show->layers->layers().size(), 3);
        EXPECT_TRUE(shows(*show, Qt::blue));
        show->close();
    }
}

} // namespace
