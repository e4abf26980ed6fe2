#include "DocumentTest.h"
#include "app/base/shell/Openers.h"
#include "app/base/shell/errors/HYError.h"
#include "app/base/shell/windows/NMProgressController.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/document/DriftLog.h"
#include "libs/networking/WebAddresses.h"
#include "platform/data/UserDefaults.h"
#include "platform/testing/SilentVolume.h"
#include "platform/threads/HostClock.h"

#include <QApplication>
#include <QDialog>
#include <malloc.h>

using namespace vela;
using namespace vela::testing;

namespace {

using Documents = DocumentTest;

TEST_F(Documents, ABlankShowRunsAndFollowsItsSettings) {
    const auto show = blank();
    ASSERT_TRUE(show);
    EXPECT_EQ(show->videoSize(), QSize(1280, 720));
    EXPECT_TRUE(shows(*show, Qt::transparent));
    EXPECT_FALSE(show->isDocumentEdited());
    auto& settings = *show->showController->showSettings;
    settings.width = 200;
    settings.frameRate = MediaTime(1, 50);
    settings.audioSampleRate = 44100;
    EXPECT_TRUE(shows(*show, Qt::transparent));
    EXPECT_EQ(show->programRenderingEngine->frameRate(), MediaTime(1, 50));
    EXPECT_EQ(show->audioMixer->sampleRate(), 44100);
}

TEST_F(Documents, TheFormatsVersionDecidesWhatIsAsked) {
    ASSERT_TRUE(storeShow(blank(), url, HYDocument::SaveTo));
    chosenPath = folder.filePath("Converted");
    struct {
        QVariant version;
        QStringList answers;
        const char* opened;
    } cases[] = {{"3.200", {}, "News"},
                 {"3.100", {}, "News"},
                 {"3.500", {"Open Anyway"}, "News"},
                 {"3.500", {"Cancel"}, ""},
                 {"4.000", {"Cancel"}, ""},
                 {"2.100", {"Cancel"}, ""},
                 {"2.100", {"Convert And Save As Copy"}, "Converted"},
                 {{}, {"Convert And Save As Copy"}, "Converted"}}; // over the one before
    for (const auto& each : cases) {
        SCOPED_TRACE(each.version.toString().toStdString());
        Departure::closeAll();
        QVariantMap format;
        if (each.version.isValid()) format["HYDocumentFormatVersion"] = each.version;
        ASSERT_TRUE(writePropertyListFile(path + "/Format.plist", format));
        asked.clear();
        answers = each.answers;
        const auto show = open(path);
        EXPECT_EQ(show ? show->displayName() : QString(), each.opened);
        EXPECT_EQ(asked.size(), each.answers.size());
        EXPECT_FALSE(error);
        EXPECT_EQ(*readDictionaryFile(path + "/Format.plist"), format);
    }
    EXPECT_EQ(readDictionaryFile(chosenPath + ".hyshow/Format.plist")->value("HYDocumentFormatVersion"), "3.200");

    for (const QString& taken : {path, chosenPath}) { // by itself, and by the show that is open
        chosenPath = taken;
        answers = {"Convert And Save As Copy"};
        error = {};
        EXPECT_FALSE(open(path));
        EXPECT_TRUE(error);
    }
}

TEST_F(Documents, UpdatesAreOfferedWhereThereAreSome) {
    ASSERT_TRUE(storeShow(blank(), url, HYDocument::SaveTo));
    ASSERT_TRUE(writePropertyListFile(path + "/Format.plist", QVariantMap{{"HYDocumentFormatVersion", "4.000"}}));
    for (const bool hasServers : {true, false}) {
        setHasMakersServers(hasServers);
        QStringList buttons;
        Alert::setAnswerer([&](Alert& alert) { return buttons = alert.buttons, int(Alert::FirstButton); });
        EXPECT_FALSE(open(path));
        EXPECT_EQ(buttons.contains("Check for Updates…"), hasServers);
    }
}

TEST_F(Documents, ADamagedShowIsRefusedWithAReason) {
    storeNewsShow();
    for (const QString name : {"Format.plist", "Document.plist"}) {
        const QString file = path + '/' + name;
        const QByteArray whole = *readFile(file);
        for (const QByteArray& content :
             {QByteArray(), whole.left(whole.size() / 2), *writePropertyList(QVariantList{1})}) {
            ASSERT_TRUE(content.isEmpty() ? removeItem(file) : writeFileAtomically(file, content));
            EXPECT_FALSE(open(path));
            EXPECT_TRUE(error.is(HYErrorDomain, 3));
            EXPECT_TRUE(error.localizedRecoverySuggestion().contains(name));
        }
        ASSERT_TRUE(writeFileAtomically(file, whole));
    }
    EXPECT_TRUE(controller.documents.isEmpty());
}

TEST_F(Documents, ValuesOfTheWrongKindDoNotKeepAShowFromOpening) {
    storeNewsShow();
    const QStringList keys = stored(path).keys();
    for (const QVariant& wrong : {QVariant("text"), QVariant(QVariantList{1, "two", QVariantMap(), QVariantList()}),
                                  QVariant(QVariantMap{{"a", 1}})}) {
        editStored([&](QVariantMap& document) {
            for (const QString& key : keys) document[key] = wrong;
        });
        const auto show = open(path);
        ASSERT_TRUE(show);
        EXPECT_TRUE(storeShow(show, url, HYDocument::Save));
        show->close();
    }
}

TEST_F(Documents, AFrameRateThatNoClockCanKeepIsPassedOver) {
    const auto settings = make<HYShowSettings>();
    const MediaTime usual = settings->frameRate();
    for (const MediaTime& rate : {MediaTime(1, 2'000'000'000), MediaTime(qint64(1) << 62, 1)}) {
        settings->fillWithDictionaryRepresentation({{"frameRate", rate.toDictionary()}});
        EXPECT_EQ(settings->frameRate(), usual);
    }
}

TEST_F(Documents, OlderShowsHaveTheirSettingsInAnotherPlace) {
    storeNewsShow();
    editStored([](QVariantMap& document) {
        document["documentState"] = QVariantMap{{"showSettings", QVariantMap{{"width", 640}}}};
    });
    const auto show = open(path);
    EXPECT_EQ(show->videoSize(), QSize(640, 720));
    EXPECT_EQ(show->showController->showMetadata->displayShowTitle(), "News");
}

TEST_F(Documents, TwoShowsRunSideBySideAndOneFileOpensOnce) {
    storeNewsShow();
    const QString copy = folder.filePath("Copy.hyshow");
    ASSERT_TRUE(copyItem(path, copy));
    controller.openDocumentWithContentsOfURL(url);
    const auto one = open(path + '/'), other = open(copy);
    EXPECT_EQ(open(path), one);
    EXPECT_EQ(controller.documents.size(), 2);
    EXPECT_NE(one->uniqueIdentifier(), other->uniqueIdentifier()) << "remote control tells them apart by it";

    other->layers->layers().last()->editSetting()->setSource(addPicture(other, "Red", {160, 90}, Qt::red),
                                                             "hyIn_VideoSourceAImage");
    EXPECT_TRUE(shows(*other, Qt::red));
    other->close();
    const auto frames = one->programRenderingEngine->totalFrameCount();
    EXPECT_TRUE(spinUntil([&] { return one->programRenderingEngine->totalFrameCount() > frames + 2; }));
    EXPECT_TRUE(shows(*one, Qt::blue));
}

// As where the computer is switched on before the file server.
TEST_F(Documents, AShowThatTheProgramIsStartedWithOpensOnceItIsThere) {
    ASSERT_TRUE(storeShow(blank(), url, HYDocument::SaveAs));
    Departure::closeAll();
    const QString late = folder.filePath("Late.hyshow");
    const auto isToldOf = [] {
        return std::ranges::any_of(QApplication::topLevelWidgets(),
                                   [](auto* each) { return qobject_cast<QDialog*>(each) && each->isVisible(); });
    };
    Alert::setAnswerer({});
    setHasDisplay(true);
    ASSERT_TRUE(openWithOwner(late));
    EXPECT_TRUE(spinUntil(isToldOf));
    setHasDisplay(false);
    ASSERT_TRUE(moveItem(path, late));
    EXPECT_TRUE(spinUntil([&] { return !controller.documents().isEmpty(); }, 60000));
    EXPECT_FALSE(isToldOf());
}

TEST_F(Documents, ARecentShowKnowsWhenItWasOpenLast) {
    ASSERT_TRUE(storeShow(blank(), url, HYDocument::SaveAs));
    Departure::closeAll();
    QFile file(path + "/Document.plist");
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    const QDateTime now = QDateTime::currentDateTime();
    file.setFileTime(now.addSecs(-9000), QFile::FileModificationTime);
    file.setFileTime(now.addSecs(-6000), QFile::FileAccessTime); // later than that: most volumes leave it so for a day
    open(path);
    EXPECT_TRUE(spinUntil([&] { return QFileInfo(path + "/Document.plist").lastRead() >= now; }));
}

TEST_F(Documents, RevertingBringsBackWhatWasSavedOrChangesNothing) {
    storeNewsShow();
    const auto show = open(path);
    const auto sources = show->sourceRepository->sources.size();
    show->layers->removeLayers({0});
    const auto revert = [&] { return await([&](auto done) { controller.revertDocument(show, done); }); };
    const QString stored = path + "/Document.plist";
    ASSERT_TRUE(moveItem(stored, stored + ".away"));
    EXPECT_FALSE(revert());
    EXPECT_EQ(show->layers->layers().size(), 2);
    EXPECT_TRUE(shows(*show, Qt::blue));

    ASSERT_TRUE(moveItem(stored + ".away", stored));
    const auto saved = revert();
    EXPECT_EQ(controller.documents(), QList{saved});
    EXPECT_EQ(saved->layers->layers().size(), 3);
    EXPECT_EQ(saved->sourceRepository->sources.size(), sources);
    EXPECT_TRUE(asked.isEmpty());
}

TEST_F(Documents, WhatBeginsWhileTheSavedShowIsReadIsEndedOnlyIfTheUserAgrees) {
    storeNewsShow();
    const auto edit = [](HYDocument& show) { show.layers->removeLayers({0}); };
    const auto switchLayer = [](HYDocument& show) {
        const auto layer = show.layers->layers().last();
        layer->changeLiveSetting(layer->editSetting());
        layer->changeLiveSetting(nullptr);
    };
    const struct {
        std::function<void(HYDocument&)> happens;
        QStringList answers;
        bool isReverted;
    } cases[] = {{edit, {"Cancel"}, false},
                 {edit, {"Revert"}, true},
                 {switchLayer, {}, true},
                 {[=](HYDocument& show) { switchLayer(show), edit(show); }, {"Cancel"}, false},
                 {[](HYDocument& show) { show.startShow(); }, {"Continue Show"}, false},
                 {[](HYDocument& show) { show.startShow(); }, {"Close Document", "Revert"}, true},
                 {[](HYDocument& show) { // as a chat or a composition does
                      const ChangesFromElsewhere notByHand;
                      show.showController->showMetadata->title = "Later";
                  },
                  {},
                  true}};
    for (const auto& each : cases) {
        SCOPED_TRACE(&each - cases);
        const auto show = open(path);
        edit(*show); // which the user has agreed to lose
        endTurn();
        const auto saved = await([&](auto done) {
            controller.revertDocument(show, done);
            each.happens(*show);
            asked.clear();
            answers = each.answers;
        });
        EXPECT_EQ(asked.size(), each.answers.size());
        EXPECT_EQ(bool(saved), each.isReverted);
        EXPECT_EQ(show->isClosed(), each.isReverted);
        EXPECT_EQ(controller.documents(), QList{saved ? saved : show});
        Departure::closeAll();
    }
}

TEST_F(Documents, AShowThatIsClosedWhileItsSavedVersionIsReadStaysClosed) {
    storeNewsShow();
    const auto show = open(path);
    const auto saved = await([&](auto done) {
        controller.revertDocument(show, done);
        show->close();
    });
    EXPECT_FALSE(saved);
    EXPECT_TRUE(controller.documents().isEmpty());
}

TEST_F(Documents, WhoClosesAShowIsNotAskedAnyMoreWhetherToRevertIt) {
    storeNewsShow();
    const auto show = open(path);
    show->layers->removeLayers({0});
    endTurn();
    Alert::setAnswerer([this](Alert& alert) {
        asked.append(alert.messageText);
        return std::optional<int>();
    });
    setHasDisplay(true);
    show->perform("revertDocumentToSaved:", {});
    std::optional<bool> mayClose;
    show->canCloseDocument([&](bool may) { mayClose = may; });
    endTurn();
    setHasDisplay(false);
    EXPECT_EQ(asked, (QStringList{"Do you want to revert the document \"News\" to the saved version?",
                                  "Do you want to save the changes made to the document \"News\"?"}));
    QWidgetList shown = QApplication::topLevelWidgets();
    shown.removeIf([](const QWidget* each) { return !each->isVisible() || each->objectName() != "alert"; });
    ASSERT_EQ(shown.size(), 1);
    shown[0]->close();
    EXPECT_EQ(mayClose, false);
}

TEST_F(Documents, ClosingAsksWhatItMust) {
    UserDefaults::standard().setValue("HYUserDefaultsEnableKioskMode", true);
    struct {
        bool isEdited, isOnAir, isKiosk;
        QStringList answers;
        bool closes;
    } cases[] = {{false, false, false, {}, true},
                 {true, false, false, {"Cancel"}, false},
                 {true, false, false, {"Don't Save"}, true},
                 {true, false, false, {"Save…"}, false}, // no place is chosen
                 {false, true, false, {"Continue Show"}, false},
                 {false, true, false, {"Close Document"}, true},
                 {true, false, true, {}, true},
                 {true, true, true, {"Continue Show"}, false}};
    for (const auto& each : cases) {
        SCOPED_TRACE(&each - cases);
        const auto show = blank();
        if (each.isEdited) show->showController->showSettings->duration = 600;
        if (each.isKiosk) show->showController->showSettings->ignoreChangesWhenClosingDocument = true;
        if (each.isOnAir) show->startShow();
        asked.clear();
        answers = each.answers;
        EXPECT_EQ(closes(show), each.closes);
        EXPECT_EQ(asked.size(), each.answers.size());
        EXPECT_EQ(controller.documents.contains(show), !each.closes);
        show->close();
    }
}

TEST_F(Documents, QuittingAsksAboutEachShowUntilNothingIsLeftToAsk) {
    const auto first = blank(), second = blank(), clean = blank();
    const auto mayQuit = [&](const QStringList& given) {
        asked.clear();
        answers = given;
        return answerOf([&](auto then) { Departure::review(then); });
    };
    EXPECT_TRUE(mayQuit({}));
    for (const auto& show : {first, second}) show->remoteDataStore = QVariantMap{{"words", "before"}};
    EXPECT_FALSE(mayQuit({"Don't Save", "Cancel"}));
    EXPECT_TRUE(mayQuit({"Don't Save", "Don't Save"}));
    EXPECT_EQ(asked.size(), 2);

    // The user goes on working in a show that was saved, while the next one is asked about.
    chosenPath = path;
    const auto token = first->undo->isEdited.observe(first.get(), [&](bool isEdited) {
        if (!isEdited && asked.size() == 1)
            Queue::main().async([first] { first->remoteDataStore = QVariantMap{{"words", "meanwhile"}}; });
    });
    EXPECT_FALSE(mayQuit({"Save…", "Cancel"}));
    EXPECT_EQ(asked.last(), "Do you want to save the changes made to the document \"News\"?");
    EXPECT_EQ(controller.documents().size(), 3);
}

// A phone starts it, or its own clock, while the operator reads a question.
TEST_F(Documents, WhatHasBegunSinceAQuestionIsNotEndedWithoutAnother) {
    const auto first = blank(), second = blank();
    const auto aboutChanges = [](const Ref<HYDocument>& show) {
        return QStringLiteral("Do you want to save the changes made to the document \"%1\"?").arg(show->displayName());
    };
    const auto close = [&](auto then) { first->canCloseDocument(then); };
    const auto quit = [](auto then) { Departure::review(then); };
    const struct {
        std::function<void(HYDocument::Answer)> leave;
        int question; // at which it begins
        QStringList asked;
    } cases[] = {{close, 1, {aboutChanges(first), "The show is live."}},
                 {quit, 1, {aboutChanges(first), "The show is live."}},
                 {quit, 2, {aboutChanges(first), aboutChanges(second), "The show is live."}}};
    UserDefaults::standard().setValue("HYSuppressOutputDestinationNotReadyAlert", true);
    for (const auto& each : cases) {
        SCOPED_TRACE(&each - cases);
        for (const auto& show : {first, second}) show->remoteDataStore = QVariantMap{{"words", "changed"}};
        asked.clear();
        answers = {"Don't Save"};
        if (each.question == 2) answers.append("Don't Save");
        answers.append("Continue Show");
        const auto answerer = Alert::setAnswerer({});
        Alert::setAnswerer([&](Alert& alert) {
            if (asked.size() + 1 == each.question) first->startShow();
            return answerer(alert);
        });
        EXPECT_FALSE(answerOf(each.leave));
        Alert::setAnswerer(answerer);
        EXPECT_EQ(asked, each.asked);
        first->stopShow();
        EXPECT_TRUE(spinUntil([&] { return first->documentCanClose(); }));
    }
    UserDefaults::standard().remove("HYSuppressOutputDestinationNotReadyAlert");
}

TEST_F(Documents, OpeningCanBeCancelledAndBegunAnew) {
    storeNewsShow();
    int heard = 0;
    controller.openDocumentWithContentsOfURL(url, false,
                                             [&](const Ref<HYDocument>& document, bool, const Error& failure) {
                                                 ++heard;
                                                 EXPECT_FALSE(document || failure);
                                             });
    NMProgressController::sharedController().close();
    ASSERT_TRUE(spinUntil([&] { return heard == 1; }));
    EXPECT_TRUE(shows(*open(path), Qt::blue));
    EXPECT_EQ(heard, 1);
    EXPECT_EQ(controller.documents().size(), 1);
}

TEST_F(Documents, WhoeverWaitsForASilentDiskCanCancel) {
    const SilentVolume share;
    if (!share.isMounted()) GTEST_SKIP() << "no such volumes here";
    storeNewsShow();
    ASSERT_TRUE(copyItem(path, share.nearPath("Far.hyshow")));
    const QString far = share.path("Far.hyshow");
    share.stop();
    const auto heard = std::make_shared<int>(0);
    controller.openDocumentWithContentsOfURL(QUrl::fromLocalFile(far), false,
                                             [heard](const Ref<HYDocument>& document, bool, const Error& failure) {
                                                 ++*heard;
                                                 EXPECT_FALSE(document || failure);
                                             });
    NMProgressController::sharedController().close();
    EXPECT_TRUE(spinUntil([&] { return *heard == 1 && heard.use_count() == 1; })) << "nothing waits any more";
    share.goOn();
    EXPECT_TRUE(open(far));
    EXPECT_EQ(controller.documents().size(), 1);
}

TEST_F(Documents, WhoCancelsOneOpeningStillGetsTheOther) {
    const SilentVolume share;
    if (!share.isMounted()) GTEST_SKIP() << "no such volumes here";
    storeNewsShow();
    const auto heard = std::make_shared<QStringList>();
    for (const char* name : {"First.hyshow", "Second.hyshow"}) ASSERT_TRUE(copyItem(path, share.nearPath(name)));
    share.stop();
    for (const QString name : {"First.hyshow", "Second.hyshow"})
        controller.openDocumentWithContentsOfURL(QUrl::fromLocalFile(share.path(name)), false,
                                                 [=](const Ref<HYDocument>& document, bool, const Error&) {
                                                     heard->append((document ? "opened " : "cancelled ") + name);
                                                 });
    NMProgressController::sharedController().close();
    EXPECT_TRUE(spinUntil([&] { return !heard->isEmpty(); }));
    share.goOn();
    EXPECT_TRUE(spinUntil([&] { return heard->size() == 2; }, 120000));
    EXPECT_EQ(*heard, (QStringList{"cancelled Second.hyshow", "opened First.hyshow"}));
    EXPECT_EQ(controller.documents().size(), 1);
}

// Else the program offers a new show meanwhile, and ends with that window.
TEST_F(Documents, AShowOnAShareIsBeingOpenedFromItsFirstByteOn) {
    const SilentVolume share({"--read-rate=20k"});
    if (!share.isMounted()) GTEST_SKIP() << "no such volumes here";
    ASSERT_TRUE(storeShow(blank(), url, HYDocument::SaveAs));
    Departure::closeAll();
    ASSERT_TRUE(copyItem(path, share.nearPath("Far.hyshow")));
    bool wasIdle = false;
    controller.openDocumentWithContentsOfURL(QUrl::fromLocalFile(share.path("Far.hyshow")), false);
    EXPECT_TRUE(spinUntil(
        [&] {
            const bool isThere = !controller.documents().isEmpty();
            wasIdle |= !isThere && controller.isOffAir();
            return isThere;
        },
        120000));
    EXPECT_FALSE(wasIdle);
}

TEST_F(Documents, SwitchingRemovingUndoingAndSavingGoOnAir) {
    const auto show = newsShow();
    const auto layer = show->layers->layers().last();
    const auto blue = layer->editSetting(), red = layer->addSetting();
    const QString identifier = addPicture(show, "Red", {160, 90}, Qt::red)->identifier();
    for (int round = 0; round < 3; ++round) {
        red->setSource(show->sourceRepository->sourceForIdentifier(identifier), "hyIn_VideoSourceAImage");
        layer->changeLiveSetting(red);
        ASSERT_TRUE(shows(*show, Qt::red));
        endTurn();
        show->sourceRepository->removeSource(show->sourceRepository->sourceForIdentifier(identifier));
        endTurn();
        ASSERT_TRUE(storeShow(show, url, HYDocument::Save));
        show->undoManager()->undo();
        layer->changeLiveSetting(blue);
        ASSERT_TRUE(shows(*show, Qt::blue));
    }
}

TEST_F(Documents, AHundredOpenedAndClosedLeaveNothingBehind) {
    storeNewsShow();
    const auto count = [](const char* what) { return QDir(what).entryList(QDir::AllEntries | QDir::System).size(); };
    const auto openAndClose = [&](int times) {
        for (int i = 0; i < times; ++i) {
            const Weak<HYDocument> show = open(path);
            ASSERT_TRUE(spinUntil([&] { return show.lock()->programRenderingEngine->totalFrameCount() > 0; }, 30000));
            const Weak<HYAudioGraph> mixer = show.lock()->audioMixer;
            const Weak<HYVideoLayer> layer = show.lock()->layers->layers().last();
            const Weak<HYSource> source = show.lock()->sourceRepository->sources().last();
            show.lock()->close();
            ASSERT_TRUE(spinUntil(
                [&] { return show.expired() && mixer.expired() && layer.expired() && source.expired(); }, 30000));
        }
    };
    const auto bytes = [] { return qint64(mallinfo2().uordblks + mallinfo2().hblkhd); };
    openAndClose(5); // what is made once
    const auto threads = count("/proc/self/task"), descriptors = count("/proc/self/fd");
    const qint64 memory = bytes();
    openAndClose(100);
    // The shared pool of threads may have grown a little, and caches with it.
    EXPECT_TRUE(spinUntil([&] { return count("/proc/self/task") <= threads + 8; }))
        << count("/proc/self/task") - threads;
    EXPECT_TRUE(spinUntil([&] { return count("/proc/self/fd") <= descriptors + 8; }))
        << count("/proc/self/fd") - descriptors;
    EXPECT_TRUE(spinUntil([&] { return bytes() < memory + (2 << 20); })) << bytes() - memory;
}

TEST_F(Documents, DriftIsReportedAndLogged) {
    const auto rendering = std::make_shared<EngineDrift>();
    DriftLog log(rendering, std::make_shared<EngineDrift>());
    rendering->measure(5, hostTime());
    rendering->measure(6, rendering->referenceHostTime() + 1'250'000'000);
    log.reportDriftMeasurement();
    log.startDriftLogging(folder.path(), Seconds(0.01));
    const QString file = folder.filePath(QDir(folder.path()).entryList({"DriftLog_*.csv"}).value(0));
    EXPECT_TRUE(spinUntil([&] { return readFile(file).valueOr({}).endsWith(",0.25,0.00\n"); }));
    log.resetDriftMeasurement();
    log.reportDriftMeasurement();
    EXPECT_EQ(asked, (QStringList{"Drift Measurement Report", "Drift Measurement"}));
}

} // namespace
