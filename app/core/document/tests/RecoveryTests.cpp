#include "DocumentTest.h"
#include "app/core/document/RecoveryCopy.h"
#include "app/core/document/RecoveryOffers.h"
#include "app/core/document/ShowRecovery.h"
#include "platform/data/Folders.h"
#include "platform/data/UserDefaults.h"
#include "platform/testing/SilentVolume.h"

#include <QApplication>
#include <QProcess>
#include <csignal>
#include <sys/resource.h>

using namespace vela;
using namespace vela::testing;

namespace {

struct Recovery : DocumentTest {
    void SetUp() override {
        DocumentTest::SetUp();
        removeCopies();
    }
    void TearDown() override {
        DocumentTest::TearDown();
        endTurn();
        removeCopies();
    }
    static void removeCopies() {
        for (const RecoveryCopy& copy : RecoveryCopy::left()) copy.remove();
    }
    // Of the stored show.
    void leaveChangedCopy() {
        const auto show = open(path);
        show->showController->showMetadata->title = "Changed";
        EXPECT_TRUE(show->recovery().keep());
        show->close();
    }
    // As a launch does it.
    Ref<HYDocument> offer(const QString& answer) {
        endTurn(); // nobody holds one any more that was closed
        answers = {answer};
        setHasDisplay(true);
        RecoveryOffers::begin();
        setHasDisplay(false);
        spinUntil([&] { return !controller.documents().isEmpty(); }, answer == "Open" ? 60000 : 100);
        return controller.documents().value(0);
    }
    void closeNextOffer() {
        const auto answerer = Alert::setAnswerer({});
        setHasDisplay(true);
        RecoveryOffers::begin();
        setHasDisplay(false);
        Alert::setAnswerer(answerer);
        for (QWidget* window : QApplication::topLevelWidgets())
            if (window->objectName() == "alert") window->close();
        endTurn();
    }
    static QString mediaFolder(const Show& show) { return show.fileRepository->tempFolderURL().toLocalFile(); }
};

TEST_F(Recovery, WhatWasNotSavedComesBackWithItsMedia) {
    storeNewsShow();
    auto show = open(path);
    const auto added = addPicture(show, "Added", {8, 8}, Qt::red);
    show->showController->showMetadata->title = "Changed";
    const QString media = mediaFolder(*show);
    ASSERT_TRUE(show->recovery().keep());
    show->close();
    show = nullptr;
    EXPECT_TRUE(QFileInfo::exists(media));

    EXPECT_FALSE(offer("Not Now"));
    show = offer("Open");
    ASSERT_TRUE(show);
    EXPECT_EQ(asked.last(), "velaCast ended before the changes to \"News\" were saved.");
    EXPECT_EQ(show->fileURL(), url);
    EXPECT_EQ(show->showController->showMetadata->title(), "Changed");
    EXPECT_TRUE(shows(*show, Qt::blue));
    EXPECT_TRUE(show->hasUnsavedChanges());
    EXPECT_TRUE(RecoveryCopy::left().isEmpty()); // it is in use again
    EXPECT_TRUE(show->sourceRepository->sourceForIdentifier(added->identifier()));

    ASSERT_TRUE(saves(show));
    EXPECT_EQ(QDir(path + "/Files").entryList(QDir::Files).size(), 3);
    EXPECT_FALSE(stored(path).contains("recoveryCopy"));
    EXPECT_FALSE(show->recovery().keep());
    show->close();
    EXPECT_TRUE(RecoveryCopy::left().isEmpty());
    EXPECT_TRUE(spinUntil([&] { return !QFileInfo::exists(media); }));
}

// As a save does whose disk hangs.
TEST_F(Recovery, IsOfferedAlthoughSomethingStillHoldsTheClosedShow) {
    const auto show = newsShow();
    ASSERT_TRUE(show->recovery().keep());
    EXPECT_TRUE(RecoveryCopy::left().isEmpty());
    show->close();
    EXPECT_EQ(RecoveryCopy::left().size(), 1);
}

TEST_F(Recovery, KnowsWhereItsShowHasBeenMovedSince) {
    storeNewsShow();
    auto show = open(path);
    show->showController->showMetadata->title = "Changed";
    ASSERT_TRUE(show->recovery().keep());
    const QUrl moved = QUrl::fromLocalFile(folder.filePath("Later.hyshow"));
    ASSERT_TRUE(moveItem(path, moved.toLocalFile()));
    ASSERT_TRUE(spinUntil([&] { return show->fileURL() == moved; }));
    ASSERT_TRUE(show->recovery().keep());
    show->close();
    show = nullptr;
    show = offer("Open");
    ASSERT_TRUE(show);
    EXPECT_EQ(show->fileURL(), moved);
    EXPECT_TRUE(shows(*show, Qt::blue)) << "its films are there";
}

// Its window would hide the question.
TEST_F(Recovery, IsOfferedOnceAShowIsThereWhoseDiskHadToWakeUp) {
    const SilentVolume share;
    if (!share.isMounted()) GTEST_SKIP() << "no such volumes here";
    storeNewsShow();
    ASSERT_TRUE(copyItem(path, share.nearPath("Far.hyshow")));
    leaveChangedCopy();
    endTurn();
    std::optional<qsizetype> there; // when the question comes
    Alert::setAnswerer([&](Alert&) {
        there = controller.documents().size();
        return Alert::SecondButton;
    });
    share.stop();
    controller.openDocumentWithContentsOfURL(QUrl::fromLocalFile(share.path("Far.hyshow")), false);
    setHasDisplay(true);
    RecoveryOffers::begin();
    EXPECT_FALSE(spinUntil([&] { return there.has_value(); }, 1000));
    share.goOn();
    EXPECT_TRUE(spinUntil([&] { return there.has_value(); }, 60000));
    setHasDisplay(false);
    EXPECT_EQ(there, 1);
}

TEST_F(Recovery, IsOpenedWhileTheDiskOfItsShowIsSilent) {
    const SilentVolume share;
    if (!share.isMounted()) GTEST_SKIP() << "no such volumes here";
    auto show = newsShow();
    ASSERT_TRUE(storeShow(show, QUrl::fromLocalFile(share.path("News.hyshow")), HYDocument::SaveAs));
    show->showController->showMetadata->title = "Changed";
    ASSERT_TRUE(show->recovery().keep());
    show->close();
    show = nullptr;
    share.stop();
    std::atomic<bool> isBack = false;
    const auto end = Timer::once(Queue::global(), Seconds(40), [&] { // a program that waits for it would never end
        isBack = true;
        share.goOn();
    });
    show = offer("Open");
    EXPECT_FALSE(isBack);
    ASSERT_TRUE(show);
    EXPECT_EQ(show->showController->showMetadata->title(), "Changed");
}

// As after a power cut, when the share is mounted later than the program starts.
TEST_F(Recovery, IsNotSavedBelowTheDiskOfItsShow) {
    SilentVolume disk;
    if (!disk.isMounted()) GTEST_SKIP() << "no such volumes here";
    const QString far = disk.path("News.hyshow");
    auto show = newsShow();
    ASSERT_TRUE(storeShow(show, QUrl::fromLocalFile(far), HYDocument::SaveAs));
    show->showController->showMetadata->title = "Changed";
    ASSERT_TRUE(show->recovery().keep());
    show->close();
    show = nullptr;
    disk.pullOut();
    show = offer("Open");
    ASSERT_TRUE(show);
    EXPECT_FALSE(saves(show));
    EXPECT_FALSE(QFileInfo::exists(far)) << "the disk will hide it";
    disk.plugIn();
    EXPECT_TRUE(saves(show));
}

// As when the computer is shut down right after the launch.
TEST_F(Recovery, OutlastsAQuitWhileItIsBeingRead) {
    storeNewsShow();
    leaveChangedCopy();
    endTurn();
    answers = {"Open"};
    setHasDisplay(true);
    RecoveryOffers::begin();
    setHasDisplay(false);
    ASSERT_TRUE(spinUntil([&] { return controller.isOpening(); }));
    Departure::keepChanges();
    Departure::stopAllOutputs();
    Departure::closeAll();
    EXPECT_TRUE(controller.documents().isEmpty());
    endTurn();
    ASSERT_EQ(RecoveryCopy::left().size(), 1);
    const auto show = offer("Open");
    ASSERT_TRUE(show);
    EXPECT_EQ(show->showController->showMetadata->title(), "Changed");
}

TEST_F(Recovery, TakesThePlaceOfTheStoredShowThatWasOpenedMeanwhile) {
    storeNewsShow();
    leaveChangedCopy();
    const auto show = open(path);
    EXPECT_EQ(show->showController->showMetadata->displayShowTitle(), "News");
    offer("Open");
    ASSERT_TRUE(spinUntil([&] { return show->isClosed(); }, 60000));
    ASSERT_EQ(controller.documents().size(), 1);
    EXPECT_EQ(controller.documents().first()->showController->showMetadata->title(), "Changed");
}

TEST_F(Recovery, IsReadAgainOnceTheUserLetsGoOfWhatHeHasChangedMeanwhile) {
    storeNewsShow();
    leaveChangedCopy();
    const auto show = open(path);
    offer("Open");
    show->layers->removeLayers({0});
    asked.clear();
    answers = {"Don't Save"};
    ASSERT_TRUE(spinUntil([&] { return show->isClosed(); }, 60000));
    EXPECT_EQ(asked.size(), 1);
    ASSERT_EQ(controller.documents().size(), 1);
    EXPECT_EQ(controller.documents().first()->showController->showMetadata->title(), "Changed");
}

TEST_F(Recovery, TakesThePlaceOfALaterSaveOnlyAfterAQuestion) {
    storeNewsShow();
    leaveChangedCopy();
    const auto show = open(path);
    show->showController->showMetadata->title = "Later";
    ASSERT_TRUE(saves(show));
    endTurn();
    for (const QString answer : {"Cancel", "Open Older State"}) {
        answers = {"Open", answer};
        setHasDisplay(true);
        RecoveryOffers::begin();
        setHasDisplay(false);
        EXPECT_EQ(spinUntil([&] { return show->isClosed(); }, answer == "Cancel" ? 300 : 60000), answer != "Cancel");
    }
    EXPECT_EQ(controller.documents().first()->showController->showMetadata->title(), "Changed");
}

TEST_F(Recovery, WhatNobodyWantsGoesWithItsMedia) {
    auto show = newsShow();
    const QString media = mediaFolder(*show);
    ASSERT_TRUE(show->recovery().keep());
    show->close();
    show = nullptr;
    EXPECT_FALSE(offer("Discard"));
    EXPECT_TRUE(spinUntil([&] { return RecoveryCopy::left().isEmpty() && !QFileInfo::exists(media); }));

    show = newsShow();
    show->recovery().update();
    answers = {"Don't Save"};
    EXPECT_TRUE(closes(show));
    show = nullptr;
    endTurn();
    EXPECT_TRUE(RecoveryCopy::left().isEmpty());
}

// As of one that runs for years, with a restart each week.
TEST_F(Recovery, OfOneShowOnlyTheLatestCopyIsAskedAbout) {
    storeNewsShow();
    for (int i = 0; i < 3; ++i) leaveChangedCopy();
    asked.clear();
    EXPECT_FALSE(offer("Not Now"));
    EXPECT_EQ(asked.size(), 1);
    EXPECT_EQ(RecoveryCopy::left().size(), 3);
    EXPECT_FALSE(offer("Discard All"));
    EXPECT_TRUE(spinUntil([&] { return RecoveryCopy::left().isEmpty(); }));
}

TEST_F(Recovery, ReturnOpensNoneFromBeforeTheLastSave) {
    storeNewsShow();
    leaveChangedCopy();
    endTurn();
    const auto chosenByReturn = [] {
        QString chosen;
        const auto answerer = Alert::setAnswerer([&](Alert& alert) {
            chosen = alert.buttons.value(alert.defaultButton.value_or(0));
            return Alert::SecondButton; // "Not Now"
        });
        setHasDisplay(true);
        RecoveryOffers::begin();
        setHasDisplay(false);
        Alert::setAnswerer(answerer);
        endTurn();
        return chosen.toStdString();
    };
    EXPECT_EQ(chosenByReturn(), "Open");
    editStored([](QVariantMap& document) { document["later"] = 1; });
    EXPECT_EQ(chosenByReturn(), "Not Now");
}

TEST_F(Recovery, NothingIsLeftOfACopyThatWasKeptForAQuitWhichWasCancelled) {
    for (const bool isSaved : {false, true}) {
        auto show = newsShow();
        const QString media = mediaFolder(*show);
        ASSERT_TRUE(show->recovery().keep()); // and then "Cancel", for another show
        answers = {"Don't Save"};
        if (isSaved) {
            ASSERT_TRUE(storeShow(show, url, HYDocument::SaveAs));
            EXPECT_FALSE(show->hasToAskBeforeClosing());
            show->close(); // as at quitting
        } else {
            EXPECT_TRUE(closes(show));
        }
        show = nullptr;
        endTurn();
        EXPECT_TRUE(RecoveryCopy::left().isEmpty());
        EXPECT_TRUE(spinUntil([&] { return !QFileInfo::exists(media); }));
    }
}

TEST_F(Recovery, NothingIsKeptOfAKioskThatIgnoresItsChanges) {
    auto show = newsShow();
    show->showController->showSettings->ignoreChangesWhenClosingDocument = true;
    UserDefaults::standard().setValue("HYUserDefaultsEnableKioskMode", true);
    show->saver().save(url, HYDocument::SaveAs, [](const Result<void>&) {});
    Departure::keepChanges(); // the computer is shut down while it is saved
    Departure::closeAll();
    UserDefaults::standard().setValue("HYUserDefaultsEnableKioskMode", false);
    show = nullptr;
    endTurn();
    EXPECT_TRUE(RecoveryCopy::left().isEmpty());
    EXPECT_FALSE(stored(path).isEmpty());
}

TEST_F(Recovery, WhatCantBeReadIsLeftToTheUser) {
    auto show = newsShow();
    const QString media = mediaFolder(*show);
    ASSERT_TRUE(show->recovery().keep());
    show->close();
    show = nullptr;
    endTurn();
    const auto left = RecoveryCopy::left();
    ASSERT_EQ(left.size(), 1);
    const RecoveryCopy& copy = left.first();
    ASSERT_TRUE(QFile(copy.package.documentPath()).resize(100));
    EXPECT_FALSE(offer("Keep"));
    closeNextOffer();
    EXPECT_TRUE(QFileInfo::exists(copy.package.documentPath()));
    EXPECT_TRUE(QFileInfo::exists(media));
    EXPECT_FALSE(offer("Discard"));
    EXPECT_TRUE(spinUntil([&] { return !QFileInfo::exists(copy.folder); }));
}

TEST_F(Recovery, WhatIsBeingSavedIsKeptUntilThatHasEnded) {
    const auto show = newsShow();
    std::optional<bool> isKept;
    const auto token = show->undo->isEdited.observe(show.get(), [&](bool isEdited) {
        if (!isEdited) isKept = show->recovery().keep(); // while the package is not written yet
    });
    ASSERT_TRUE(storeShow(show, url, HYDocument::SaveAs));
    EXPECT_EQ(isKept, true);
    EXPECT_FALSE(show->recovery().keep());
}

// As in a full home folder, where whoever closes the show must know that his latest changes are not kept.
TEST_F(Recovery, AnOlderCopyDoesNotPassForTheLatest) {
    const auto show = newsShow();
    ASSERT_TRUE(show->recovery().keep());
    show->remoteDataStore = QVariantMap{{"large", QByteArray(1 << 20, 'x')}};
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit usual;
    getrlimit(RLIMIT_FSIZE, &usual);
    const rlimit tight{500000, usual.rlim_max};
    setrlimit(RLIMIT_FSIZE, &tight);
    const bool isKept = show->recovery().keep();
    setrlimit(RLIMIT_FSIZE, &usual);
    std::clearerr(stderr);
    EXPECT_FALSE(isKept);
    EXPECT_TRUE(show->recovery().keep());
    answers = {"Don't Save"};
    EXPECT_TRUE(closes(show));
}

// What the next test starts and kills.
TEST_F(Recovery, DISABLED_ChangesUntilItIsKilled) {
    const auto show = newsShow();
    std::printf("in %s\n", qPrintable(applicationSupportFolder()));
    for (int count = 1; count < 10000; ++count) {
        show->remoteDataStore = QVariantMap{{"count", count}};
        ASSERT_TRUE(show->recovery().keep());
        std::printf("kept %d\n", count);
        std::fflush(stdout);
    }
}

TEST_F(Recovery, AKillAtAnyMomentLeavesTheLastCopy) {
    for (const int milliseconds : {0, 7, 31, 59}) {
        QProcess program;
        program.start(QCoreApplication::applicationFilePath(),
                      {"--gtest_also_run_disabled_tests", "--gtest_filter=*ChangesUntil*"});
        QByteArray output;
        while (!(output += program.readAll()).contains("kept 2\n")) ASSERT_TRUE(program.waitForReadyRead(120000));
        std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
        program.kill();
        program.waitForFinished(-1);
        output += program.readAll();
        const auto kept = output.count("kept ");
        const QString theirs = output.mid(output.indexOf("in /") + 3).split('\n').value(0);
        const QString copies = applicationSupportFolder() + "/Unsaved Shows";
        (void)removeItem(copies);
        ASSERT_TRUE(moveItem(theirs + "/Unsaved Shows", copies)); // each test program has folders of its own
        const auto show = offer("Open");
        ASSERT_TRUE(show) << milliseconds;
        EXPECT_GE(show->remoteDataStore()["count"].toInt(), kept);
        EXPECT_TRUE(shows(*show, Qt::blue));
        show->close();
    }
}

} // namespace
