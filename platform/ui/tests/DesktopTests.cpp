#include "platform/data/SilentFiles.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/Property.h"
#include "platform/testing/SilentVolume.h"
#include "platform/testing/Testing.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Alert.h"
#include "platform/ui/AlertForEscape.h"
#include "platform/ui/Binding.h"
#include "platform/ui/Button.h"
#include "platform/ui/Cursors.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/FileIcons.h"
#include "platform/ui/FilePanels.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/Popover.h"
#include "platform/ui/SegmentedControl.h"
#include "platform/ui/TextField.h"
#include "platform/ui/ToolTips.h"
#include "platform/ui/WindowController.h"
#include "platform/ui/pictures/PictureWindow.h"
#include "platform/ui/tests/Answers.h"
#include "platform/ui/windows/Stacking.h"

#include <QApplication>
#include <QDialogButtonBox>
#include <QDir>
#include <QFileDialog>
#include <QFileSystemModel>
#include <QHelpEvent>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QMimeDatabase>
#include <QProcess>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <QToolTip>
#include <QVariantAnimation>
#include <QWindow>
#include <csignal>
#include <gtest/gtest.h>

namespace vela {
namespace {

// As a question at the launch, and the progress of a show that opens, which is shown again and again.
TEST(Desktop, WindowsThatStayInFrontDoNotBelongToEachOther) {
    QWidget progress, question;
    for (QWidget* each : {&progress, &question, &progress}) {
        each->hide();
        keepInFront(each);
        each->show();
    }
    EXPECT_FALSE(progress.windowHandle()->transientParent() && question.windowHandle()->transientParent());
}

TEST(Desktop, OpensOnlyWebPagesAndDocuments) {
    QTemporaryDir folder;
    auto write = [&](const char* name, const char* content) {
        QFile file(folder.filePath(name));
        file.open(QFile::WriteOnly);
        file.write(content);
        return file.fileName();
    };
    QStringList requests;
    auto before = setDesktopAnswerer([&](const QString& request, const QStringList& what) {
        requests.append(request + ' ' + what.join(' '));
        return true;
    });
    for (const char* address :
         {"file:///etc/passwd", "javascript:alert(1)", "velacast2://x", "https:/path", "mailto:a@b"})
        EXPECT_FALSE(openURL(QUrl(address))) << address;
    EXPECT_FALSE(openFile(write("run.sh", "#!/bin/sh\nrm x\n")));
    EXPECT_FALSE(openFile(write("start.desktop", "[Desktop Entry]\nExec=rm\n")));
    EXPECT_FALSE(revealFiles({folder.filePath("gone")}));
    EXPECT_TRUE(requests.isEmpty());
    const QString text = write("notes.txt", "notes");
    EXPECT_TRUE(openURL(QUrl("https://nemba.example/a b")));
    EXPECT_TRUE(openFile(text));
    EXPECT_TRUE(revealFiles({folder.filePath("gone"), text}));
    EXPECT_EQ(requests, QStringList({"open https://nemba.example/a%20b", "open " + text, "reveal " + text}));
    setDesktopAnswerer(before);
}

// The toolkit's panel looks at all that the user goes to: `platform/data/SilentFiles.h` keeps it from disks that hang.
const bool mayLook = qputenv("VELA_LIST_BROKEN_PROMISES", "1");

template <typename Panel> auto choiceIn(Panel& panel) {
    std::optional<std::conditional_t<std::is_same_v<Panel, SavePanel>, QString, QStringList>> choice;
    QWidget window;
    window.show();
    panel.begin(&window, [&](const auto& chosen) { choice = chosen; });
    if (!testing::spinUntil([&] { return choice.has_value(); })) choice.emplace();
    return *choice;
}

TEST(FilePanels, AreAnsweredWithoutAUser) {
    setHasDisplay(false);
    OpenPanel open;
    EXPECT_TRUE(choiceIn(open).isEmpty()); // nobody can choose
    auto before = FilePanel::setAnswerer([](FilePanel& panel) {
        return panel.title == "Export" ? std::optional(QStringList("/tmp/show")) : QStringList();
    });
    SavePanel save;
    EXPECT_EQ(choiceIn(save), "");
    save.title = "Export";
    save.allowedTypes = {"hyshow"};
    EXPECT_EQ(choiceIn(save), "/tmp/show.hyshow");
    FilePanel::setAnswerer(before);
}

// Names with dots are no names with an extension.
TEST(FilePanels, AskAboutTheVeryPathThatWillBeWritten) {
    setHasDisplay(true);
    QTemporaryDir folder;
    QDir(folder.path()).mkdir("Episode 3.1.hyshow");
    SavePanel panel;
    panel.folder = folder.path();
    panel.allowedTypes = {"hyshow"};
    bool wasAsked = false;
    QTimer::singleShot(200, qApp, [] {
        auto* name = QApplication::activeModalWidget()->findChild<QLineEdit*>("fileNameEdit");
        QTest::keyClicks(name, "Episode 3.1");
        QTest::keyClick(name, Qt::Key_Return);
    });
    QTimer::singleShot(600, qApp, [&] {
        QWidget* question = QApplication::activeModalWidget();
        if (!question) return; // it was taken without one
        wasAsked = !qobject_cast<QFileDialog*>(question);
        for (auto* button : question->findChildren<QPushButton*>())
            if (button->text() == "Replace") return button->click();
        question->close();
    });
    EXPECT_EQ(choiceIn(panel), folder.filePath("Episode 3.1.hyshow"));
    EXPECT_TRUE(wasAsked);
    setHasDisplay(false);
}

// Names as people type them.
TEST(FilePanels, SaveWhatIsTypedOrSayWhyNot) {
    setHasDisplay(true);
    QTemporaryDir folder;
    const struct {
        QString typed, saved, told;
    } cases[] = {{"Ende \"gut\"*", "Ende \"gut\"*.hyshow", ""},
                 {"AC/DC Night", "", "There is no folder \"AC\"."},
                 {QString(250, 'x'), "", "This name is too long."}};
    std::optional<QString> chosen;
    for (const auto& each : cases) {
        chosen.reset();
        QWidget window;
        window.show();
        SavePanel panel;
        panel.folder = folder.path();
        panel.allowedTypes = {"hyshow"};
        panel.begin(&window, [&](const QString& path) { chosen = path; });
        auto* dialog = window.findChild<QFileDialog*>();
        QTest::keyClicks(dialog->findChild<QLineEdit*>("fileNameEdit"), each.typed);
        QApplication::processEvents();
        dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Save)->click();
        if (const auto* alert = dialog->findChild<QWidget*>("alert"))
            EXPECT_EQ(alert->findChild<QLabel*>("alertMessage")->text().remove(QChar(0x200b)), each.told);
        else
            EXPECT_EQ(chosen.value_or("nothing"), folder.filePath(each.saved));
        EXPECT_EQ(chosen.has_value(), each.told.isEmpty());
        dialog->close();
    }
    setHasDisplay(false);
}

TEST(FilePanels, ChooseFilesInAFolderWhosePathWasTyped) {
    setHasDisplay(true);
    QTemporaryDir folder;
    for (const char* name : {"film", "films"}) QDir(folder.path()).mkdir(name);
    QFile(folder.filePath("films/a.mov")).open(QFile::WriteOnly);
    std::optional<QStringList> chosen;
    QWidget window;
    window.show();
    OpenPanel panel;
    panel.folder = folder.path();
    panel.allowsMultipleSelection = true;
    panel.begin(&window, [&](const QStringList& paths) { chosen = paths; });
    auto* dialog = window.findChild<QFileDialog*>();
    auto* name = dialog->findChild<QLineEdit*>("fileNameEdit");
    QTest::keyClicks(name, folder.filePath("films"));
    QTest::keyClick(name, Qt::Key_Return);
    auto* files = dialog->findChild<QListView*>("listView");
    ASSERT_TRUE(testing::spinUntil([&] { return files->model()->rowCount(files->rootIndex()) == 1; }));
    EXPECT_FALSE(QApplication::activePopupWidget()) << "takes the next click";
    files->setCurrentIndex(files->model()->index(0, 0, files->rootIndex()));
    dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Open)->click();
    EXPECT_EQ(chosen, QStringList(folder.filePath("films/a.mov")));
    setHasDisplay(false);
}

// As when a show lies on a share, and a link to it among the user's documents.
TEST(FilePanels, TakeNoNameOnASilentDiskForFree) {
    const testing::SilentVolume share;
    if (!share.isMounted()) GTEST_SKIP() << "No volume can be mounted here.";
    const auto noWaiting = keepQtFromSilentFiles();
    setHasDisplay(true);
    const QTemporaryDir folder;
    QDir().mkdir(share.nearPath("Show.hyshow"));
    ASSERT_TRUE(QFile::link(share.path("Show.hyshow"), folder.filePath("Show.hyshow")));
    share.stop();
    QWidget window;
    window.show();
    bool isChosen = false;
    SavePanel panel;
    panel.folder = folder.path();
    panel.allowedTypes = {"hyshow"};
    panel.begin(&window, [&](const QString& path) { isChosen = !path.isEmpty(); });
    auto* dialog = window.findChild<QFileDialog*>();
    QTest::keyClicks(dialog->findChild<QLineEdit*>("fileNameEdit"), "Show");
    dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Save)->click();
    const auto asks = [&] { return dialog->findChild<QWidget*>("alert") != nullptr; };
    EXPECT_FALSE(testing::spinUntil([&] { return isChosen || asks(); }, 500));
    share.goOn();
    EXPECT_TRUE(testing::spinUntil([&] { return isChosen || asks(); }));
    EXPECT_FALSE(isChosen) << "it asks about replacing the show";
    dialog->close();
    setHasDisplay(false);
}

// GNOME shows all shares in one folder. Others have links to them among their documents.
TEST(FilePanels, ShowTheOtherSharesWhileOneHangsAndCloseAtOnce) {
    const testing::SilentVolume disk, desktop({"-o", "subtype=gvfsd-fuse", "--multithreaded"});
    if (!desktop.isMounted()) GTEST_SKIP() << "No volume can be mounted here.";
    const auto noWaiting = keepQtFromSilentFiles();
    const QString shares = QFileInfo(desktop.path("here")).path();
    const QTemporaryDir documents;
    for (const char* name : {"hanging", "other"}) ASSERT_TRUE(QDir().mkdir(desktop.nearPath(name)));
    QProcess server;
    server.start("bindfs",
                 {"-f", "--no-allow-other", QFileInfo(disk.nearPath("here")).path(), desktop.nearPath("hanging")});
    ASSERT_TRUE(testing::spinUntil([&] { return QFile::exists(desktop.nearPath("hanging/here")); }));
    for (const char* name : {"hanging", "other"})
        ASSERT_TRUE(QFile::link(shares + u'/' + name, documents.filePath(name)));
    setHasDisplay(true);
    ::kill(pid_t(server.processId()), SIGSTOP);
    for (const QString& folder : {shares, documents.path()}) {
        SCOPED_TRACE(qPrintable(folder));
        QWidget window;
        window.show();
        OpenPanel panel;
        panel.folder = folder;
        panel.begin(&window, [](const QStringList&) {});
        auto* dialog = window.findChild<QFileDialog*>();
        EXPECT_EQ(dialog->directory().path(), folder);
        auto* files = dialog->findChild<QListView*>("listView");
        const auto isShown = [&](const char* name) {
            const auto* model = files->model();
            const auto first = model->index(0, 0, files->rootIndex());
            return first.isValid() && !model->match(first, Qt::DisplayRole, name).isEmpty();
        };
        EXPECT_TRUE(testing::spinUntil([&] { return isShown("other"); }));
        EXPECT_FALSE(isShown("hanging"));
        const double before = hostSeconds();
        delete dialog;
        EXPECT_LT(hostSeconds() - before, 3);
    }
    ::kill(pid_t(server.processId()), SIGCONT);
    QProcess::execute("umount", {"-l", desktop.nearPath("hanging")});
    server.waitForFinished();
    setHasDisplay(false);
}

TEST(FilePanels, BeginWhereTheUserWasLastWhenTheWantedFolderIsGone) {
    setHasDisplay(true);
    const QTemporaryDir last;
    UserDefaults::standard().setValue("NSNavLastRootDirectory Documents", last.path());
    QWidget window;
    window.show();
    OpenPanel panel;
    panel.folder = last.filePath("gone");
    panel.begin(&window, [](const QStringList&) {});
    auto* dialog = window.findChild<QFileDialog*>();
    EXPECT_EQ(dialog->directory().path(), last.path());
    dialog->close();
    setHasDisplay(false);
}

TEST(FilePanels, ShowMessageAccessoryAndOnlyTheAllowedFiles) {
    setHasDisplay(true);
    QTemporaryDir folder;
    for (const char* name : {"a.mov", "b.txt"}) QFile(folder.filePath(name)).open(QFile::WriteOnly);
    OpenPanel panel;
    panel.message = "Choose films";
    panel.folder = folder.path();
    panel.allowedTypes = {"public.movie"};
    panel.allowsMultipleSelection = true;
    auto* accessory = new QPushButton("Copy into the show");
    panel.accessoryView = accessory;
    bool wasShown = false;
    auto choose = Timer::once(Queue::main(), Seconds(0.2), [&] {
        auto* dialog = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
        wasShown = accessory->isVisible() && accessory->window() == dialog;
        EXPECT_TRUE(dialog->nameFilters().join(' ').contains("*.mov"));
        auto* name = dialog->findChild<QLineEdit*>("fileNameEdit");
        QTest::keyClicks(name, "a.mov");
        QTest::keyClick(name, Qt::Key_Return);
    });
    EXPECT_EQ(choiceIn(panel), QStringList(folder.filePath("a.mov")));
    EXPECT_TRUE(wasShown);
    setHasDisplay(false);
}

// As where programs keep temporary files. Each reading takes the main thread longer, the more files there are.
TEST(FilePanels, ReadAFolderThatNeverRestsNowAndThen) {
    setHasDisplay(true);
    const QTemporaryDir folder;
    const auto write = [&](const QString& name) { QFile(folder.filePath(name)).open(QFile::WriteOnly); };
    write("first.MOV");
    QWidget window;
    window.show();
    OpenPanel panel;
    panel.folder = folder.path();
    panel.allowedTypes = {"public.movie"};
    panel.begin(&window, [](const QStringList&) {});
    auto* dialog = window.findChild<QFileDialog*>();
    const auto* files = dialog->findChild<QListView*>("listView");
    const auto shows = [&](int number) { return files->model()->rowCount(files->rootIndex()) == number; };
    ASSERT_TRUE(testing::spinUntil([&] { return shows(1); }));

    int readings = 0;
    QObject::connect(dialog->findChild<QFileSystemModel*>(), &QFileSystemModel::directoryLoaded, dialog,
                     [&](const QString& path) { readings += path == folder.path(); });
    int written = 0;
    const auto writeOne = [&] {
        QTest::qSleep(5);
        write(QString::number(++written) + ".txt");
        return false;
    };
    testing::spinUntil(writeOne, 1500);
    EXPECT_LT(readings, 5) << "while " << written << " files came";
    write("second.mp4");
    EXPECT_TRUE(testing::spinUntil([&] { return shows(2); }));
    dialog->close();
    setHasDisplay(false);
}

// A panel asks for all files of a folder on the main thread.
TEST(FilePanels, LookUpAKindOfFileOnce) {
    const QTemporaryDir folder;
    QFile(folder.filePath("film.mov")).open(QFile::WriteOnly);
    const QFileInfo film(folder.filePath("film.mov"));
    const auto secondsFor = [](const Block& block) {
        const double start = hostSeconds();
        for (int time = 0; time < 2000; ++time) block();
        return hostSeconds() - start;
    };
    auto& icons = iconsByName();
    EXPECT_EQ(icons.type(film), QMimeDatabase().mimeTypeForName("video/quicktime").comment());
    const double asked = secondsFor([&] {
        icons.icon(film);
        icons.type(film);
    });
    EXPECT_LT(asked, secondsFor([] { QMimeDatabase().mimeTypeForFile("film.mov", QMimeDatabase::MatchExtension); }));
}

TEST(FilePanels, SeveralPackagesAreChosenLikeFiles) {
    setHasDisplay(true);
    QTemporaryDir folder;
    for (const char* name : {"a.hytemplate", "b.hytemplate", "plain"}) QDir(folder.path()).mkdir(name);
    OpenPanel panel;
    panel.folder = folder.path();
    panel.allowedTypes = {"hytemplate"};
    panel.allowsMultipleSelection = true;
    auto choose = Timer::once(Queue::main(), Seconds(0.5), [&] {
        auto* dialog = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
        dialog->findChild<QListView*>("listView")->selectAll();
        dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Open)->click();
        if (dialog->isVisible()) dialog->reject(); // else nothing would end it
    });
    QStringList chosen = choiceIn(panel);
    chosen.sort();
    EXPECT_EQ(chosen, QStringList({folder.filePath("a.hytemplate"), folder.filePath("b.hytemplate")}));
    setHasDisplay(false);
}

TEST(Alert, LetsCoalescedCallsRun) {
    setHasDisplay(true);
    auto target = make<Object>();
    int calls = 0;
    Timer close; // counts from the calls: the first window of a process takes its time
    auto ask = Timer::once(Queue::main(), Seconds(0.02), [&] {
        for (int i = 0; i < 3; ++i)
            performCoalesced(
                target, "save", [&] { ++calls; }, {}, Seconds(0.02));
        close = Timer::once(Queue::main(), Seconds(0.3), [] { QApplication::activeModalWidget()->close(); });
    });
    Alert("Network lost", "").runModal();
    EXPECT_EQ(calls, 1);
    setHasDisplay(false);
}

TEST(Alert, EscapeIsMeantForOneThatIsSeenAndClosesByIt) {
    setHasDisplay(true);
    QWidget desk;
    desk.show();
    const struct {
        QStringList buttons;
        bool isMinimized, isCovered, isMeant;
    } cases[] = {{{"OK"}, false, false, true},
                 {{"Keep", "Remove"}, false, false, false},
                 {{"OK"}, false, true, false},
                 {{"OK"}, true, false, false}};
    for (const auto& each : cases) {
        SCOPED_TRACE(&each - cases);
        Alert alert("Film is missing", "", each.buttons);
        alert.holdsUp = false;
        const QPointer<QWidget> shown = alert.beginSheet(&desk, [](int, bool) {});
        const auto picture =
            each.isCovered ? std::make_unique<PictureWindow>(QGuiApplication::primaryScreen()) : nullptr;
        if (each.isMinimized) desk.showMinimized();
        EXPECT_EQ(alertForEscape(), each.isMeant ? shown.data() : nullptr);
        Alert::withdraw(shown);
    }
    setHasDisplay(false);
}

TEST(Alert, SurvivesTheWindowThatItStandsOn) {
    setHasDisplay(true);
    auto* window = new QWidget;
    window->show();
    window->activateWindow();
    ASSERT_TRUE(testing::spinUntil([&] { return QApplication::activeWindow() == window; }));
    auto remove = Timer::once(Queue::main(), Seconds(0.05), [&] { delete window; });
    EXPECT_EQ(Alert("Delete all?", "", {"Delete", "Cancel"}).runModal(), Alert::SecondButton);

    QList<int> answers;
    const auto note = [&](int response, bool) { answers.append(response); };
    for (bool isPressed : {false, true}) {
        window = new QWidget;
        window->show();
        Alert("Save?", "", {"Save", "Cancel"}).beginSheet(window, note);
        if (isPressed) window->findChild<QPushButton*>()->click(); // the leftmost
        delete window;
    }
    EXPECT_TRUE(testing::spinUntil([&] { return answers.size() == 2; }));
    QApplication::processEvents();
    EXPECT_EQ(answers, (QList<int>{Alert::SecondButton, Alert::SecondButton}));
    setHasDisplay(false);
}

TEST(Sheet, AnswersOnceHoweverItEnds) {
    setHasDisplay(true);
    QWidget parent;
    parent.show();
    QList<int> answers;
    auto sheet = make<WindowController>();
    auto answer = [&](int response) { answers.append(response); };
    sheet->beginSheet(&parent, answer);
    EXPECT_TRUE(sheet->window()->isVisible());
    sheet->endSheet(WindowController::SheetAccepted);
    sheet->endSheet(WindowController::SheetAccepted);
    sheet->beginSheet(&parent, answer);
    sheet->window()->close();
    EXPECT_EQ(answers, (QList<int>{1, 0}));
    auto other = std::make_unique<QWidget>();
    other->show();
    sheet->beginSheet(other.get(), answer);
    other.reset(); // takes its sheet along
    sheet->endSheet(WindowController::SheetAccepted);
    EXPECT_EQ(answers, (QList<int>{1, 0, 0}));
    setHasDisplay(false);
    sheet->beginSheet(&parent, answer); // nobody could end it
    EXPECT_EQ(answers.size(), 3) << "nobody answers before the asker has returned";
    testing::hearAnswers();
    EXPECT_EQ(answers, (QList<int>{1, 0, 0, 0}));
}

TEST(Popover, IsDraggedOffIntoAWindow) {
    QPushButton button("Mix");
    button.show();
    auto content = make<ViewController>();
    content->setPreferredContentSize({200, 100});
    auto popover = make<Popover>(content);
    popover->setDetachable(true, "Mix 1");
    popover->show(&button, Popover::Edge::Bottom);
    QWidget* frame = popover->window();
    const QPoint start(30, 30);
    QTest::mousePress(frame, Qt::LeftButton, {}, start);
    QTest::mouseMove(frame, start + QPoint(3, 0));
    EXPECT_FALSE(popover->isDetached());
    QMouseEvent drag(QEvent::MouseMove, start + QPoint(40, 40), frame->mapToGlobal(start + QPoint(40, 40)),
                     Qt::NoButton, Qt::LeftButton, {});
    QApplication::sendEvent(frame, &drag);
    EXPECT_TRUE(popover->isDetached());
    EXPECT_EQ(existingWindowWithTitle("Mix 1"), popover->window());
    EXPECT_TRUE(content->view()->isVisible());
    popover->close();
}

TEST(NumberField, KeepsTheValueBehindTheText) {
    struct Mix : Object {
        vela::Property<double> gain{this, "gain", -6};
    };
    auto mix = make<Mix>();
    auto formatter = std::make_shared<NumberFormatter>("0.0", "dB");
    formatter->minimum = -60;
    formatter->maximum = 12;
    TextField field;
    field.setFormatter(formatter);
    bindControl(&field, "value", mix, "gain");
    EXPECT_EQ(field.text(), "-6.0 dB");
    field.selectAll();
    QTest::keyClicks(&field, "3.25");
    EXPECT_EQ(mix->gain(), 3.25);
    QTest::keyClick(&field, Qt::Key_Return);
    EXPECT_EQ(field.text(), "3.3 dB");
    field.selectAll();
    QTest::keyClicks(&field, "99");
    QTest::keyClick(&field, Qt::Key_Return);
    EXPECT_EQ(mix->gain(), 12);
    QStringList reasons;
    QObject::connect(&field, &TextField::refused, [&](const QString& reason) { reasons += reason; });
    for (const char* typed : {"-", "3.2.1", ""}) {
        field.selectAll();
        QTest::keyClick(&field, Qt::Key_Delete);
        QTest::keyClicks(&field, typed);
        QTest::keyClick(&field, Qt::Key_Return); // no number: the value before stands, not what "3.2" was
        EXPECT_EQ(mix->gain(), 12) << typed;
        EXPECT_EQ(field.text(), "12.0 dB") << typed;
        EXPECT_EQ(reasons.value(reasons.size() - 1), "Must be a number.") << typed;
    }
    field.selectAll();
    QTest::keyClicks(&field, "6 d");
    QTest::keyClick(&field, Qt::Key_Return);
    EXPECT_EQ(mix->gain(), 6);
    EXPECT_EQ(reasons.last(), "");
    field.selectAll();
    QTest::keyClicks(&field, "-");
    field.commitSoFar(); // as when the show is saved
    QTest::keyClicks(&field, "1.");
    field.commitSoFar();
    EXPECT_EQ(mix->gain(), -1);
    QTest::keyClicks(&field, "5");
    QTest::keyClick(&field, Qt::Key_Return);
    EXPECT_EQ(mix->gain(), -1.5);
    for (const char* text : {"2.5", "2,5", "2,5 dB"}) EXPECT_EQ(formatter->valueForString(text), QVariant(2.5)) << text;
    EXPECT_EQ(NumberFormatter("#,##0.###").stringForValue(29.97002997), "29.97");
    EXPECT_EQ(NumberFormatter("#,##0.###").stringForValue(12000), QLocale().toString(12000));
    const QLocale before;
    for (const auto language :
         {QLocale::English, QLocale::German, QLocale::French, QLocale::Hebrew, QLocale::Arabic, QLocale::Persian}) {
        QLocale::setDefault(QLocale(language));
        for (const char* text : {"-1.125", "-1,125 dB"}) // not 1125
            EXPECT_EQ(formatter->valueForString(text), QVariant(-1.125)) << text;
        for (const auto& [pattern, number] : {std::pair("#,##0", 12000.0), {"#,##0.0", 12000.5}, {"0.0", -6.0}}) {
            const QString shown = NumberFormatter(pattern).stringForValue(number);
            EXPECT_EQ(NumberFormatter(pattern).valueForString(shown), QVariant(number)) << qPrintable(shown);
        }
        EXPECT_EQ(NumberFormatter().stringForValue(25), "25"); // by which the frame rate of new shows is found
    }
    QLocale::setDefault(before);
}

TEST(ToolTips, ShowForeignTextsAsTheyAre) {
    const QString foreign = "<img src=/etc/secret.png>", disguised = "<qt>" + foreign;
    QWidget view;
    QListWidget list(&view);
    (new QListWidgetItem("Row", &list))->setToolTip(foreign);
    QMenu menu(&view);
    menu.setToolTipsVisible(true);
    menu.addAction("Item")->setToolTip(foreign);
    view.setToolTip(disguised);
    list.resize(100, 100);
    menu.resize(menu.sizeHint());
    const auto shownOver = [](QWidget& widget, const QPoint& place) {
        const QHelpEvent event(QEvent::ToolTip, place, widget.mapToGlobal(place));
        return showGivenToolTip(widget, event) ? QToolTip::text() : "none";
    };
    const QString plain = "<qt>" + foreign.toHtmlEscaped();
    EXPECT_EQ(shownOver(view, {150, 150}), "<qt>" + disguised.toHtmlEscaped());
    EXPECT_EQ(shownOver(*list.viewport(), list.visualItemRect(list.item(0)).center()), plain);
    EXPECT_EQ(shownOver(menu, menu.actionGeometry(menu.actions().first()).center()), plain);
    EXPECT_EQ(shownOver(*list.viewport(), {50, 95}), "none");
    QToolTip::hideText();
}

TEST(Button, IsPressedByScreenReadersAlsoWhileItIsOn) {
    Button button("Live");
    int clicks = 0;
    QObject::connect(&button, &Button::clicked, [&] { ++clicks; });
    button.setState(true);
    button.toggle(); // as they do
    EXPECT_TRUE(testing::spinUntil([&] { return clicks == 1; }));
    EXPECT_EQ(button.state(), ControlState::On) << "whoever hears of the click turns it off";
    button.setIsToggle(true);
    button.toggle();
    EXPECT_TRUE(testing::spinUntil([&] { return clicks == 2; }));
    EXPECT_EQ(button.state(), ControlState::Off);
}

TEST(PopUpButton, ChoosesByWhatItsItemsStandFor) {
    PopUpButton popUp;
    EXPECT_TRUE(popUp.addEmptyItem(true));
    EXPECT_FALSE(popUp.addEmptyItem());
    popUp.addSeparatorItem();
    popUp.addItem("Off", "x");
    popUp.setItemEnabled(2, false);
    popUp.addItem("Camera", "x", 7);
    EXPECT_TRUE(popUp.selectItemWithRepresentedObject("x"));
    EXPECT_EQ(popUp.currentText(), "Camera");
    EXPECT_FALSE(popUp.selectItemWithRepresentedObject("y"));
    EXPECT_TRUE(popUp.selectItemWithRepresentedObject({}));
    EXPECT_EQ(popUp.currentText(), "None");
}

TEST(SegmentedControl, SelectsAndFindsSegments) {
    SegmentedControl control;
    for (int tag : {1, 7, 2, 7}) control.addSegment(QString::number(tag), {}, tag);
    EXPECT_EQ(control.indexOfSegmentWithTag(7), 3);
    EXPECT_EQ(control.indexOfSegmentWithTag(9), -1);
    control.resize(control.sizeHint());
    QTest::mouseClick(&control, Qt::LeftButton, {}, control.rectOf(1).center());
    EXPECT_EQ(control.selectedSegment(), 1);
    QFocusEvent focus(QEvent::FocusIn, Qt::TabFocusReason);
    QApplication::sendEvent(&control, &focus);
    QTest::keyClick(&control, Qt::Key_Left); // from the selected one
    EXPECT_EQ(control.accessibleDescription(), "1, off");
    QTest::keyClick(&control, Qt::Key_Return);
    EXPECT_EQ(control.accessibleDescription(), "1, on");
    EXPECT_EQ(control.selectedSegment(), 0);
    control.selectExactlyThisSegment(-1);
    EXPECT_EQ(control.selectedSegment(), -1);
}

TEST(Cursors, AreFoundByName) {
    EXPECT_EQ(cursorWithName("pointingHand").shape(), Qt::PointingHandCursor);
    EXPECT_EQ(cursorWithName("plus").hotSpot(), QPoint(8, 9));
    for (const char* name : {"", "unknown"}) EXPECT_EQ(cursorWithName(name).shape(), Qt::ArrowCursor) << name;
}

TEST(ShakeWindow, EndsWhereItBegan) {
    QWidget window;
    window.setGeometry(200, 100, 300, 200);
    window.show();
    const QPoint place = window.pos();
    shakeWindow(&window, 0.1, 0.1, 2);
    shakeWindow(&window, 0.1, 0.1, 2); // pressed twice
    const auto animations = window.findChildren<QVariantAnimation*>();
    ASSERT_EQ(animations.size(), 1);
    const QPointer<QVariantAnimation> animation = animations[0];
    QList<int> ends; // how far it went to either side
    for (int time = 0, way = 0; time < animation->duration(); ++time) {
        animation->setCurrentTime(time);
        const int offset = window.pos().x() - place.x();
        if (std::abs(offset) < 20 || way == (offset > 0 ? 1 : -1)) continue;
        way = offset > 0 ? 1 : -1;
        ends.append(way);
    }
    EXPECT_EQ(ends, (QList<int>{-1, 1, -1, 1}));
    EXPECT_TRUE(testing::spinUntil([&] { return !animation; }));
    EXPECT_EQ(window.pos(), place);
}

} // namespace
} // namespace vela
