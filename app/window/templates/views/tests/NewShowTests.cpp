#include "../../tests/TemplateFolders.h"
#include "DocumentTest.h"
#include "app/base/shell/packages/NMRemoteResourcesController.h"
#include "app/base/shell/windows/NMProgressController.h"
#include "app/core/document/RecentShows.h"
#include "app/core/document/ShowSaver.h"
#include "app/kinds/devices/HYDeviceManager.h"
#include "app/kinds/devices/sources/HYDeviceVideoSource.h"
#include "app/window/templates/views/HYSaveAsTemplateController.h"
#include "app/window/templates/views/picker/HYDocumentTemplateCollectionViewItem.h"
#include "app/window/templates/views/window/HYNewDocumentWindowController.h"
#include "platform/capture/SimulatedCameras.h"
#include "platform/data/Bundle.h"
#include "platform/data/FileLooks.h"
#include "platform/data/Json.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"
#include "platform/testing/LocalServer.h"
#include "platform/testing/SilentVolume.h"
#include "platform/ui/Button.h"
#include "platform/ui/OutlineView.h"
#include "platform/ui/SegmentedControl.h"
#include "platform/ui/TextField.h"
#include "platform/ui/tests/Answers.h"

#include <QApplication>
#include <QComboBox>
#include <QCryptographicHash>
#include <QDialog>
#include <QDropEvent>
#include <QLabel>
#include <QTest>

namespace vela::testing {
namespace {

constexpr int Patience = 120000;

struct NewShow : DocumentTest {
    const Ref<HYNewDocumentWindowController> windowController = make<HYNewDocumentWindowController>();
    QWidget* window = nullptr;

    void SetUp() override {
        DocumentTest::SetUp();
        setHasDisplay(true);
        for (const char* key : {"NewDocumentDefaultWidth", "NewDocumentDefaultHeight", "NewDocumentDefaultFPS",
                                "HYNewDocumentTabViewControllerTabViewItemTypeKey"})
            UserDefaults::standard().setValue(key, {});
    }
    void TearDown() override {
        windowController->close();
        DocumentTest::TearDown();
        setHasDisplay(false);
        removeOwnTemplates();
    }

    void showWindow() {
        windowController->showWindow();
        window = windowController->window();
        endTurn();
    }
    // Among what can be seen and used.
    template <typename T> T* find(const std::function<bool(T&)>& isWanted) const {
        for (T* each : window->findChildren<T*>())
            if (each->isVisible() && each->isEnabled() && isWanted(*each)) return each;
        return nullptr;
    }
    template <typename T> T* named(const QString& name) const {
        return find<T>([&](T& each) { return each.objectName() == name; });
    }
    bool says(const QString& text) const {
        return find<QLabel>([&](QLabel& label) { return label.text() == text; });
    }
    OutlineView& list() const {
        return *find<OutlineView>([](auto&) { return true; });
    }
    // The index of the row of that title, which is brought into sight; -1 without one.
    int rowTitled(const QString& title) const {
        for (int row = 0; row < list().rowCount(); ++row) {
            list().scrollToRow(row);
            for (const QLabel* label : list().viewAt(row)->findChildren<QLabel*>())
                if (label->text() == title) return row;
        }
        return -1;
    }
    void select(const QString& title) { list().selectRows({rowTitled(title)}); }
    void choose(const QString& popUp, const QString& title) {
        auto* control = named<QComboBox>(popUp);
        control->setCurrentText(title);
        Q_EMIT control->activated(control->currentIndex());
    }
    void press(const QString& title) {
        auto* button = find<Button>([&](Button& each) { return each.title() == title || each.toolTip() == title; });
        ASSERT_TRUE(button) << qPrintable(title);
        button->click();
    }
    // Null when an alert comes instead.
    Ref<HYDocument> showAfterPressing(const QString& title) {
        Departure::closeAll();
        press(title);
        EXPECT_TRUE(spinUntil([&] { return !window->isVisible() || !asked.isEmpty(); }, Patience));
        return controller.documents().value(0);
    }
    void drop(const QString& file) {
        QMimeData data;
        data.setUrls({QUrl::fromLocalFile(file)});
        QDragEnterEvent enter({}, Qt::CopyAction, &data, Qt::LeftButton, {});
        QDropEvent drop({}, Qt::CopyAction, &data, Qt::LeftButton, {});
        QApplication::sendEvent(list().parentWidget(), &enter);
        QApplication::sendEvent(list().parentWidget(), &drop);
    }
    // Types into the sheet and presses Return. Whether that has closed it.
    bool saveAsTemplate(const Ref<HYDocument>& show, const QString& name, const QString& description) {
        QWidget owner;
        HYSaveAsTemplateController::saveAsTemplate(show, &owner);
        QTest::keyClicks(owner.findChild<TextField*>("templateName"), name);
        QTest::keyClicks(owner.findChild<TextField*>("templateDescription"), description);
        QTest::keyClick(owner.findChild<TextField*>("templateDescription"), Qt::Key_Return);
        hearAnswers();
        auto* stillThere = owner.findChild<TextField*>("templateName");
        if (stillThere) QTest::keyClick(stillThere, Qt::Key_Escape);
        EXPECT_TRUE(spinUntil([&] { return !show->saver().isSaving(); }, Patience));
        return !stillThere;
    }
};

TEST_F(NewShow, TheShippedTemplatesFillThePictureWithoutACamera) {
    for (const char* name : {"Interview", "Presentation"}) {
        showWindow();
        select(name);
        choose("dimensionsPopup", "NTSC (640 × 480)");
        const auto show = showAfterPressing("Create Show");
        ASSERT_TRUE(show) << name;
        EXPECT_EQ(show->videoSize(), QSize(640, 480));
        EXPECT_EQ(show->frameRate(), MediaTime(1, 25));
        EXPECT_TRUE(show->fileURL().isEmpty() && show->isDocumentEdited() && !show->undoManager()->canUndo());
        EXPECT_EQ(show->layers->layers().size(),
                  stored(Bundle::main().resourcePath() + "/Templates/" + name + ".hyshow")["layers"].toList().size());
        const auto isFilled = [&] {
            const auto frame = show->programRenderingEngine->latestFrame();
            const QImage picture = frame ? PixelBuffer::image(frame) : QImage();
            return !picture.isNull() && std::ranges::all_of(QList{QPoint(2, 2), QPoint(637, 477)}, [&](QPoint place) {
                return picture.pixelColor(place).alpha() == 255 && picture.pixelColor(place).value() > 10;
            });
        };
        EXPECT_TRUE(spinUntil(isFilled, 30000)) << name;
    }
}

TEST_F(NewShow, TheInterviewTakesTheCamerasOfTheMachine) {
    const auto cameras = std::make_shared<SimulatedCameras>();
    for (const QString name : {"A", "B"}) cameras->plugIn({.identity = {.uniqueID = name, .localizedName = name}});
    Cameras::setShared(cameras);
    HYDeviceManager::setSharedDeviceManager(make<HYDeviceManager>(QStringList{"NMMAVCaptureDeviceManager"}));
    showWindow();
    select("Interview");
    const auto show = showAfterPressing("Create Show");
    QList<Ref<HYDeviceVideoSource>> sources;
    for (const auto& source : show->sourceRepository->sources())
        if (auto camera = std::dynamic_pointer_cast<HYDeviceVideoSource>(source)) sources += camera;
    ASSERT_EQ(sources.size(), 2);
    EXPECT_TRUE(sources[0]->videoDevice() && sources[1]->videoDevice());
    EXPECT_NE(sources[0]->videoDevice(), sources[1]->videoDevice());
    EXPECT_TRUE(spinUntil([&] { return sources[0]->unfilteredVideoFrame() != nullptr; }, 30000));
    Departure::closeAll();
    Cameras::setShared(std::make_shared<SimulatedCameras>());
    HYDeviceManager::setSharedDeviceManager(nullptr);
}

TEST_F(NewShow, RemembersAnOwnSizeAndTakesTheNearestThatCanBe) {
    showWindow();
    ASSERT_TRUE(says("Blank Settings:"));
    EXPECT_EQ(named<QComboBox>("dimensionsPopup")->currentText(), "HD (1280 × 720)");
    EXPECT_FALSE(named<TextField>("Width"));
    choose("dimensionsPopup", "Custom");
    EXPECT_EQ(named<TextField>("Width")->text(), "1280");
    named<TextField>("Width")->setText("１.000"); // as by an input method
    named<TextField>("Height")->setText("5");
    NotificationCenter::shared().post(HYTemplateRepositoryTemplatesChangedNotification);
    endTurn();
    ASSERT_TRUE(named<TextField>("Width")) << "the list was read anew";
    EXPECT_EQ(showAfterPressing("Create Show")->videoSize(), QSize(1000, 10));

    showWindow();
    EXPECT_TRUE(says("Blank Settings:")) << "each time";
    EXPECT_EQ(named<TextField>("Width")->text(), "1000");
}

TEST_F(NewShow, DownloadsATemplateAndRefusesAForgedOne) {
    const QByteArray plist = *readFile(Bundle::main().resourcePath() + "/Templates/Blank.hyshow/Document.plist");
    const auto package = [&](const QString& title, const QByteArray& promised) {
        const QString sum = QCryptographicHash::hash(promised, QCryptographicHash::Sha256).toHex();
        const QVariantMap file{
            {"path", title + ".hyshow/Document.plist"}, {"url", "show"}, {"size", plist.size()}, {"sha256", sum}};
        const QVariantMap item{{"source", title + ".hyshow"},
                               {"destinations", QStringList{"%RemoteResources%/Templates"}}};
        return QVariantMap{{"identifier", title},
                           {"type", "remote.template.unheardof"},
                           {"titles", QVariantMap{{"en", title}}},
                           {"files", QVariantList{file}},
                           {"installItems", QVariantList{item}}};
    };
    const QByteArray index =
        *writeJson(QVariantMap{{"packages", QVariantList{package("Talk", plist), package("Forged", "other")}}});
    LocalServer server(
        [&](auto& request, auto& client) { client.answer(200, request.target == "/show" ? plist : index); });
    NMRemoteResourcesController::shared().loadIndex(QUrl(server.url("/index.json")), [] {});
    showWindow();
    ASSERT_TRUE(spinUntil([] { return !NMRemoteResourcesController::shared().isLoading(); }, Patience));
    ASSERT_TRUE(spinUntil([&] { return rowTitled("Genres") >= 0; }, Patience));
    EXPECT_TRUE(says("Blank Settings:")) << "the index takes nothing from under the user's hand";

    const auto download = [&](const QString& title) {
        select(title);
        EXPECT_TRUE(says(title + " - Please download first"));
        EXPECT_FALSE(named<Button>("createNewDocumentButtonClicked:"));
        list().viewAt(rowTitled(title))->findChild<Button*>("downloadButtonPressed:")->click();
        EXPECT_TRUE(spinUntil([] { return NMRemoteResourcesController::shared().jobs().isEmpty(); }, Patience));
    };
    download("Forged");
    EXPECT_TRUE(spinUntil([&] { return !asked.isEmpty(); }, Patience));
    EXPECT_EQ(std::exchange(asked, {}), QStringList("The template could not be downloaded."));
    download("Talk");
    ASSERT_TRUE(spinUntil([&] { return named<Button>("createNewDocumentButtonClicked:") != nullptr; }, Patience))
        << "it is still selected";
    EXPECT_TRUE(showAfterPressing("Create Show"));

    showWindow();
    select("Talk");
    press("Delete");
    EXPECT_FALSE(NMRemoteResourcesController::isPackageInstalled("Talk"));
}

// The tests that follow change the user's folder, whose watcher may drop a selection a moment later.

TEST_F(NewShow, AShowBecomesATemplateAndThatARecentShow) {
    const auto news = newsShow();
    news->showController->showSettings->frameRate = MediaTime(1, 50);
    EXPECT_FALSE(saveAsTemplate(news, "../Out", ""));
    EXPECT_TRUE(saveAsTemplate(news, "News", "first"));
    answers = {"Cancel", "Replace"};
    EXPECT_FALSE(saveAsTemplate(news, "News", "second"));
    EXPECT_EQ(descriptionOf(ownTemplate("News.hytemplate")), "first");
    EXPECT_TRUE(saveAsTemplate(news, "News", "third"));
    asked.clear();

    showWindow();
    select("third");
    const auto show = showAfterPressing("Create Show");
    ASSERT_TRUE(show);
    EXPECT_EQ(show->videoSize(), QSize(320, 180));
    EXPECT_EQ(show->frameRate(), MediaTime(1, 50));
    EXPECT_FALSE(UserDefaults::standard().value("NewDocumentDefaultWidth").isValid());
    EXPECT_TRUE(shows(*show, Qt::blue));
    chosenPath = folder.filePath("Evening.hyshow");
    ASSERT_TRUE(saves(show));

    showWindow();
    auto* tabs = window->findChild<SegmentedControl*>();
    QTest::mouseClick(tabs, Qt::LeftButton, {}, tabs->rectOf(1).center());
    select("Evening");
    EXPECT_EQ(showAfterPressing("Open")->displayName(), "Evening");
    showWindow();
    press("New Show…");
    EXPECT_TRUE(spinUntil([&] { return says("Blank Settings:"); }, Patience));
}

TEST_F(NewShow, OffersTheSizeOfATemplateThatIsReplacedWhileItIsSelected) {
    const auto offered = [this] {
        return named<TextField>("Width")->text() + u'x' + named<TextField>("Height")->text();
    };
    writeTemplate(ownTemplate("Wall.hytemplate"), {}, {{"width", 300}, {"height", 200}});
    showWindow();
    select("Wall");
    ASSERT_TRUE(named<TextField>("Width"));
    EXPECT_EQ(offered(), "300x200");
    writeTemplate(ownTemplate("Wall.hytemplate"), {}, {{"width", 400}, {"height", 100}});
    NotificationCenter::shared().post(HYTemplateRepositoryTemplatesChangedNotification);
    endTurn();
    EXPECT_EQ(offered(), "400x100");
}

TEST_F(NewShow, ATemplateOnASilentDiskIsNotReplacedUnasked) {
    const SilentVolume disk;
    if (!disk.isMounted()) GTEST_SKIP() << "no such volumes here";
    writeTemplate(disk.nearPath("News.hytemplate"));
    ASSERT_TRUE(QFile::link(disk.path("News.hytemplate"), ownTemplate("News.hytemplate")));
    const auto news = newsShow();
    disk.stop();
    EXPECT_FALSE(saveAsTemplate(news, "News", ""));
    EXPECT_EQ(asked, QStringList());
    disk.goOn();
    ASSERT_TRUE(spinUntil([&] { return !isSilentFile(disk.path("News.hytemplate")); }, Patience));
    answers = {"Cancel"};
    EXPECT_FALSE(saveAsTemplate(news, "News", ""));
    EXPECT_EQ(asked.size(), 1);
}

TEST_F(NewShow, WaitsWhileTheUserReadsWhatCouldNotBeOpened) {
    RecentShows::note(url); // it has been deleted
    showWindow();
    auto* tabs = window->findChild<SegmentedControl*>();
    QTest::mouseClick(tabs, Qt::LeftButton, {}, tabs->rectOf(1).center());
    select("News");
    Alert::setAnswerer({});
    const auto told = [&] { return window->findChild<QDialog*>("alert"); };
    for (const std::function<void()>& openIt : std::initializer_list<std::function<void()>>{
             [&] { press("Open"); }, [&] { controller.openDocumentWithContentsOfURL(url); }}) {
        window->activateWindow();
        openIt();
        ASSERT_TRUE(spinUntil([&] { return told() && told()->isActiveWindow(); }, Patience));
        EXPECT_TRUE(told()->isModal());
        QTest::keyClick(told(), Qt::Key_Return);
        EXPECT_TRUE(spinUntil([&] { return !told(); }, Patience));
    }

    QWidget show; // somebody works there
    show.show();
    show.activateWindow();
    ASSERT_TRUE(spinUntil([&] { return show.isActiveWindow(); }, Patience));
    controller.openDocumentWithContentsOfURL(url);
    EXPECT_FALSE(told());
    const auto windows = QApplication::topLevelWidgets();
    const auto alert = std::ranges::find_if(windows, [](auto* each) { return each->objectName() == "alert"; });
    ASSERT_NE(alert, windows.end());
    EXPECT_TRUE((*alert)->isVisible() && !(*alert)->isModal());
    EXPECT_TRUE(show.isActiveWindow());
    (*alert)->close();
    HYNewDocumentWindowController::shared().close(); // it comes up when no show is open
}

TEST_F(NewShow, ComesUpWhenTheOnlyShowIsNotOpenedAfterAll) {
    controller.newBlankDocument();
    NMProgressController::sharedController().close(); // as its button does
    auto& offered = HYNewDocumentWindowController::shared();
    EXPECT_TRUE(spinUntil([&] { return offered.isVisible(); }, Patience));
    offered.close();
}

TEST_F(NewShow, TheWindowsDoNotWaitForThePictureOfATemplate) {
    const auto segment = HYShowSettingsDocumentSegment::withURL(writeTemplate(folder.filePath("Far.hytemplate")));
    ASSERT_TRUE(segment);
    bool isShown = false;
    Queue::main().async([&] { // such a turn ends the test when it looks at a user's file without patience
        const HYDocumentTemplateCollectionViewItem row(**segment);
        isShown = true;
    });
    EXPECT_TRUE(spinUntil([&] { return isShown; }, Patience));
}

TEST_F(NewShow, TakesDroppedTemplatesAndTellsOfDamagedOnes) {
    showWindow();
    drop(writeTemplate(folder.filePath("Show.hyshow")).toLocalFile());
    const QString file = writeTemplate(folder.filePath("Desk.hytemplate")).toLocalFile();
    drop(file + '/');
    ASSERT_TRUE(spinUntil([&] { return rowTitled("Desk") >= 0; }, Patience));
    EXPECT_EQ(rowTitled("Show"), -1);
    drop(file);
    ASSERT_TRUE(spinUntil([&] { return !asked.isEmpty(); }, Patience));
    EXPECT_EQ(std::exchange(asked, {}), QStringList("The template creation failed."));

    window->activateWindow();
    ASSERT_TRUE(spinUntil([&] { return window->isActiveWindow(); }, Patience));
    QString renamed;
    auto* row = dynamic_cast<HYDocumentTemplateCollectionViewItem*>(list().viewAt(rowTitled("Desk")));
    row->beginRenaming([&](const QString& name) { renamed = name; });
    ASSERT_TRUE(row->findChild<TextField*>()->hasFocus());
    QTest::keyClicks(row->findChild<TextField*>(), "New");
    NotificationCenter::shared().post(HYTemplateRepositoryTemplatesChangedNotification);
    endTurn();
    endTurn();
    EXPECT_EQ(renamed, "") << "the user has not finished";

    Departure::closeAll(); // which may serve events, and so see the damage before the button is pressed
    select("Desk");
    ASSERT_TRUE(writeFileAtomically(ownTemplate("Desk.hytemplate/Document.plist"), "damaged meanwhile"));
    EXPECT_FALSE(showAfterPressing("Create Show"));
    EXPECT_EQ(asked, QStringList("The document \"Desk\" could not be opened."));
    EXPECT_TRUE(window->isVisible());
}

} // namespace
} // namespace vela::testing
