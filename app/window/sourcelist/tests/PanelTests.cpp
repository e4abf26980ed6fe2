#include "PanelFixture.h"
#include "app/base/shell/events/Troubles.h"
#include "app/base/shell/help/GuideWindow.h"
#include "app/base/uikit/controls/kit/Picker.h"
#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/sources/kinds/HYFileReferenceSource.h"
#include "app/core/sources/repository/AddedSources.h"
#include "app/core/sources/repository/DocumentSources.h"
#include "app/core/sources/templates/HYSourceTemplatesRepository.h"
#include "app/window/sourcelist/adding/HYAddMediaLargeFiles.h"
#include "app/window/sourcelist/panel/HYSourceRepositoryFilterTableView.h"
#include "app/window/sourcelist/panel/SourceDrops.h"
#include "platform/testing/SilentVolume.h"
#include "platform/threads/HostClock.h"
#include "platform/ui/Button.h"
#include "platform/ui/FilePanels.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/TextField.h"
#include "platform/ui/tests/Answers.h"

#include <QContextMenuEvent>
#include <QListWidget>
#include <QTest>
#include <QTextBrowser>
#include <QTimer>

namespace vela::testing {
namespace {

using Panel = PanelTest;

TEST_F(Panel, FollowsTheRepository) {
    const auto* note = list->viewport()->findChild<QLabel*>();
    EXPECT_TRUE(note->isVisible());
    fill();
    EXPECT_FALSE(note->isVisible());
    EXPECT_EQ(list->rowCount(), 6);

    list->expand(item("Video"), false);
    EXPECT_FALSE(group(0).groupItem->isExpanded());
    const auto added = add("e"); // opens its group
    EXPECT_TRUE(group(0).groupItem->isExpanded());
    EXPECT_EQ(list->selectedItems(), QList<Ref<Object>>{added});

    select({"Video", "a", "c"});
    EXPECT_EQ(panel->dictionaryRepresentationOfVolatileState()["selectionIndexes"], (QVariantList{1, 3}));
    panel->restoreVolatileStateFromDictionaryRepresentation({{"selectionIndexes", QVariantList{2, 99}}});
    EXPECT_TRUE(cellOf(find("b"))->isSelected());
    EXPECT_FALSE(cellOf(find("a"))->isSelected());
}

TEST_F(Panel, CommandsAreOneNamedStepEach) {
    const struct {
        QStringList selection;
        const char *action, *title, *outline, *step;
    } cases[] = {
        {{"a", "c"}, "removeSelectedSourceItems:", "Delete 2 Sources", "Video(b) Audio(d)", "Delete Sources"},
        {{"d"}, "contextMenuRemoveSource:", "Delete", "Video(a b c)", "Delete Source"},
        {{"Video"}, "contextMenuRemoveGroup:", "Delete Group", "Audio(d)", "Delete Source Group"},
        {{"a"}, "contextMenuDuplicateSource:", "", "Video(a a 2 b c) Audio(d)", "Duplicate Source"},
        {{"b", "d"},
         "newGroup:",
         "New Group with Selection (2 Sources)",
         "New Group(b d) Video(a c)",
         "Create Source Group"},
        {{}, "newGroup:", "New Group", "New Group() Video(a b c) Audio(d)", "Create Source Group"},
    };
    fill();
    for (const auto& each : cases) {
        SCOPED_TRACE(each.outline);
        select(each.selection);
        MenuItem entry({}, each.action);
        entry.setTarget(panel.get());
        ASSERT_TRUE(entry.perform());
        EXPECT_EQ(entry.title(), each.title);
        EXPECT_EQ(outline(), each.outline);
        EXPECT_EQ(lastStep(), each.step);
        undo->undo();
        EXPECT_EQ(outline(), "Video(a b c) Audio(d)");
        EXPECT_EQ(list->rowCount(), 6);
    }
}

TEST_F(Panel, KeepsTheSelectionWhenOthersWork) {
    fill();
    select({"b"});
    {
        const ChangesFromElsewhere phone;
        add("e");
        repository->removeSource(find("a"));
    }
    EXPECT_EQ(outline(), "Video(b c e) Audio(d)");
    EXPECT_EQ(list->selectedItems(), QList<Ref<Object>>{find("b")});
    ASSERT_TRUE(DocumentSources(*show).placeholderSourceForLetter("A")); // hidden
    EXPECT_EQ(list->selectedItems(), QList<Ref<Object>>{find("b")});
}

TEST_F(Panel, AsksBeforeAUsedSourceGoes) {
    fill();
    {
        UndoDisabled disabled(show->undo);
        const auto mask = addMask(*find("a"));
        for (const QString& key : mask->ports().sourceInputKeys)
            if (key != CompositionInputImageKey) mask->setSource(find("b"), key);
    }
    int answer = Alert::FirstButton;
    QStringList rows;
    Alert::setAnswerer([&](Alert& alert) {
        const auto* uses = qobject_cast<QListWidget*>(alert.accessoryView);
        rows = {uses->item(0)->text(), uses->item(1)->text().left(7)};
        return answer;
    });
    select({"b", "c"});
    panel->perform("removeSelectedSourceItems:", {});
    hearAnswers();
    EXPECT_EQ(rows, (QStringList{"b is used by:", "a (Mask"}));
    EXPECT_EQ(outline(), "Video(a b c) Audio(d)");
    EXPECT_EQ(lastStep(), "nothing");

    answer = Alert::SecondButton;
    QTest::keyClick(panel->sourcesView(), Qt::Key_Delete);
    hearAnswers();
    EXPECT_EQ(outline(), "Video(a) Audio(d)");
}

TEST_F(Panel, RenamesInPlace) {
    const struct {
        const char *name, *action;
        Qt::Key end;
        const char *outline, *step;
    } cases[] = {{"a", "renameSource:", Qt::Key_Escape, "Video(a b c) Audio(d)", "nothing"},
                 {"a", "renameSource:", Qt::Key_Return, "Video(new b c) Audio(d)", "new Name"},
                 {"Audio", "renameGroup:", Qt::Key_Return, "Video(new b c) new(d)", "Rename Source Group"}};
    fill();
    for (const auto& each : cases) {
        select({each.name});
        panel->perform(each.action, {});
        auto* field = qobject_cast<QLineEdit*>(panel->view()->focusWidget());
        ASSERT_TRUE(field);
        QTest::keyClicks(field, "new");
        QTest::keyClick(field, each.end);
        EXPECT_EQ(outline(), each.outline);
        EXPECT_EQ(lastStep(), each.step);
    }
}

TEST_F(Panel, ANameIsTheUsersAlsoWhenAPhoneEndsTheTyping) {
    fill();
    panel->view()->activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(panel->view()));
    select({"a"});
    panel->perform("renameSource:", {});
    QWidget* field = panel->view()->focusWidget();
    QTest::keyClicks(field, "new");
    {
        const ChangesFromElsewhere phone;
        field->clearFocus();
    }
    EXPECT_EQ(outline(), "Video(new b c) Audio(d)");
    EXPECT_EQ(lastStep(), "new Name");
}

TEST_F(Panel, ANameMayCountBeforeItIsWhole) {
    fill();
    select({"a"});
    panel->perform("renameSource:", {});
    auto* field = qobject_cast<TextField*>(panel->view()->focusWidget());
    ASSERT_TRUE(field);
    QTest::keyClicks(field, "new");
    field->commit();
    EXPECT_EQ(outline(), "Video(new b c) Audio(d)");
    QTest::keyClicks(field, "er");
    QTest::keyClick(field, Qt::Key_Return);
    EXPECT_EQ(outline(), "Video(newer b c) Audio(d)");
}

TEST_F(Panel, RowsGrowWithTheirFilters) {
    const auto source = add("a");
    const auto height = [&] { return list->rectOf(1).height() - 5; };
    for (int i = 0; i < 3; ++i) addMask(*source);
    EXPECT_EQ(height(), 55);
    EXPECT_EQ(cellOf(source)->findChild<QLabel*>("secondLine")->text(), "3 Filters");
    cellOf(source)->findChild<Button*>("expandFiltersButton")->click();
    EXPECT_EQ(height(), 55 + 38);
    lastStep();

    const auto filters = source->filters();
    cellOf(source)->findChildren<Button*>("removeButton").at(1)->click();
    EXPECT_EQ(source->filters(), (QList{filters[0], filters[2]}));
    EXPECT_EQ(height(), 55 + 19);
    EXPECT_EQ(lastStep(), "Remove Filter");
}

TEST_F(Panel, AFiltersMenuKeepsToItsFilterWhileOthersChangeThem) {
    const auto source = add("a");
    for (int i = 0; i < 3; ++i) addMask(*source);
    cellOf(source)->findChild<Button*>("expandFiltersButton")->click();
    const auto filters = source->filters();
    auto* table = cellOf(source)->findChild<HYSourceRepositoryFilterTableView*>();
    QTimer::singleShot(0, [&] {
        source->filterChain().removeFilterAtIndex(0);
        QWidget* opened = QApplication::activePopupWidget();
        if (const auto* menu = qobject_cast<Menu*>(opened)) menu->itemWithTitle("Remove Filter")->perform();
        if (opened) opened->close();
    });
    const QPoint second(5, HYSourceRepositoryFilterTableView::rowHeight * 3 / 2);
    QContextMenuEvent click(QContextMenuEvent::Mouse, second, table->mapToGlobal(second));
    QApplication::sendEvent(table, &click);
    EXPECT_EQ(source->filters(), QList{filters[2]});
}

// ---- Drops

class Drops : public PanelTest {
protected:
    // What was dropped is still being copied. Without its file, which goes with the folder, the next test would be
    // told.
    ~Drops() override {
        spinUntil([this] { return !show->fileRepository->isTakingCopies(); });
    }

    // On the row, or in the gap above or below it.
    enum Where { Above = 1, On = 50, Below = 99 };
    bool drop(const QList<DragItem>& items, const Ref<Object>& target, Where where,
              Qt::DropActions actions = Qt::CopyAction | Qt::MoveAction) const {
        const std::unique_ptr<QMimeData> data(makeDragData(items));
        const QRect row = list->rectOf(list->rowOf(target));
        const QPoint place(50, target ? row.top() + row.height() * where / 100 : 800);
        QDragEnterEvent enter(place, actions, data.get(), Qt::LeftButton, {});
        QApplication::sendEvent(list->viewport(), &enter);
        if (!enter.isAccepted()) return false;
        QDropEvent event(place, actions, data.get(), Qt::LeftButton, {});
        QApplication::sendEvent(list->viewport(), &event);
        return event.isAccepted();
    }
    static DragItem source(const QString& name) { return {{HYSourcePasteboardType, stored(name)}}; }
    static DragItem ofTemplate(const QString& name, const QString& composition = {}) {
        QVariantMap dragged{{"sourceTemplateClass", name}};
        if (!composition.isEmpty()) dragged.insert("compositionTemplateIdentifier", composition);
        return {{HYSourceTemplatePasteboardType, dragged}};
    }
    QString picture(const QString& name) const {
        QImage image(8, 8, QImage::Format_RGB32);
        image.fill(Qt::red);
        image.save(folder.filePath(name));
        return folder.filePath(name);
    }
    QTemporaryDir folder;
};

TEST_F(Drops, LandWhereTheyWereShown) {
    fill();
    const DragItem audio{{HYSourceGroupPasteboardType, group(1).groupItem->identifier}};
    const DragItem video{{HYSourceGroupPasteboardType, group(0).groupItem->identifier}};
    const struct {
        QList<DragItem> items;
        const char* target;
        Where where;
        const char *outline, *step;
    } cases[] = {
        {{source("a"), source("b")}, "c", Below, "Video(c a b) Audio(d)", "Move Sources"},
        {{source("a"), source("c")}, "b", Above, "Video(a c b) Audio(d)", "Move Sources"},
        {{source("d")}, "a", On, "Video(a d b c)", "Move Source"},
        {{source("c")}, "Audio", On, "Video(a b) Audio(c d)", "Move Source"},
        {{source("a")}, "Audio", Above, "Video(b c a) Audio(d)", "Move Source"},
        {{source("a")}, "Video", Above, nullptr},
        {{source("a"), source("gone")}, "c", On, nullptr},
        {{audio}, "Video", Above, "Audio(d) Video(a b c)", "Move Source Group"},
        {{video}, "d", On, "Audio(d) Video(a b c)", "Move Source Group"},
        {{{{HYSourceGroupTemplatePasteboardType, ""}}},
         "b",
         On,
         "Video(a b c) New Group() Audio(d)",
         "Create Source Group"},
        {{ofTemplate("HYVideoCompositionSourceTemplate", "com.nemba.velacast.source.color")},
         "d",
         Above,
         "Video(a b c) Audio(Color d)",
         "Create Source"},
        {{ofTemplate("HYAddMediaSourceTemplate")}, "d", Above, nullptr},
        {{{{"file", picture("x.png")}}, {{"file", "/etc/passwd"}}, {{"file", picture("y.png")}}},
         "a",
         On,
         "Video(a x y b c) Audio(d)",
         "Create Sources"},
        {{{{"file", "/etc/passwd"}}}, "a", On, nullptr},
        {{{{"text", "words"}}}, "a", On, nullptr},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(&each - cases);
        ASSERT_EQ(drop(each.items, item(each.target), each.where), each.outline != nullptr);
        if (each.outline) {
            EXPECT_EQ(outline(), each.outline);
            EXPECT_EQ(lastStep(), each.step);
            undo->undo();
        }
        EXPECT_EQ(outline(), "Video(a b c) Audio(d)");
        EXPECT_EQ(lastStep(), "nothing");
    }
}

TEST_F(Drops, FromAnotherShowOnlyWhatIsNewIsCreated) {
    fill();
    find("b")->isApplicationProvided = true;
    OutlineView other;
    const auto dragged = [](const QString& name) {
        return DragItem{{HYSourcePasteboardType, stored(name, {{"level", 0}})}};
    };
    const struct {
        QString name;
        const char *outline, *step;
    } cases[] = {{"c", "Video(c a b) Audio(d)", "Move Source"},
                 {"b", "Video(b a c) Audio(d)", "Move Source"},
                 {"e", "Video(e a b c) Audio(d)", "Create Source"}};
    for (const auto& each : cases) {
        const std::unique_ptr<QMimeData> data(makeDragData({dragged(each.name)}));
        const DragInfo info{.data = data.get(), .source = &other};
        EXPECT_TRUE(SourceDrops(show, *list).acceptDrop(info, {item("Video"), 0}));
        EXPECT_EQ(outline(), each.outline);
        EXPECT_EQ(lastStep(), each.step);
        undo->undo();
        EXPECT_EQ(outline(), "Video(a b c) Audio(d)");
        EXPECT_EQ(lastStep(), "nothing");
    }
    const DragItem unmade{{HYSourcePasteboardType, stored("f", {{"fails", true}})}};
    const std::unique_ptr<QMimeData> data(makeDragData({unmade}));
    EXPECT_FALSE(SourceDrops(show, *list).acceptDrop({.data = data.get(), .source = &other}, {item("Video"), 0}));
    EXPECT_EQ(lastStep(), "nothing");
}

// As when all films of an evening are selected in a panel. The disk tells its size from memory, its files wait.
TEST(LargeFiles, OfADiskThatHasToWakeUpAreAskedForAtOnce) {
    const SilentVolume sleeping, disk({"--resolve-symlinks", "--multithreaded"});
    if (!disk.isMounted()) GTEST_SKIP() << "No volume can be mounted here.";
    ASSERT_TRUE(QFile::resize(sleeping.nearPath("here"), 20'000'000));
    QList<QUrl> films;
    for (int number = 0; number < 100; ++number) {
        const QString name = QString::number(number);
        ASSERT_TRUE(QFile::link(sleeping.path("here"), disk.nearPath(name)));
        films += QUrl::fromLocalFile(disk.path(name));
    }
    sleeping.stop();
    ASSERT_TRUE(QFile::resize(disk.nearPath("here"), 2'000'000'000));
    const auto withLarge = QList<QUrl>{QUrl::fromLocalFile(disk.path("here"))} + films;
    EXPECT_TRUE(HYAddMediaLargeFiles::isCopyProblematicForFiles(withLarge, QUrl::fromLocalFile("/proc")));
    std::optional<bool> late;
    const double asked = hostSeconds();
    const auto hear = [&](bool areLarge) { late = areLarge; };
    EXPECT_FALSE(HYAddMediaLargeFiles::isCopyProblematicForFiles(films, QUrl::fromLocalFile("/proc"), hear));
    EXPECT_LT(hostSeconds() - asked, 2);
    sleeping.goOn();
    EXPECT_TRUE(spinUntil([&] { return late.has_value(); }));
    EXPECT_TRUE(late.value_or(false));
}

// The disk tells its size from memory, its files wait.
TEST_F(Drops, WhatIsHeldAboveTheListIsNotAllLookedAt) {
    const SilentVolume sleeping, disk({"--resolve-symlinks", "--multithreaded"});
    if (!disk.isMounted()) GTEST_SKIP() << "No volume can be mounted here.";
    QList<DragItem> photos{{{"file", picture("x.png")}}};
    for (int number = 0; number < 100; ++number) {
        const QString name = QString::number(number);
        ASSERT_TRUE(QFile::link(sleeping.path("here"), disk.nearPath(name)));
        photos.append({{"file", disk.path(name)}});
    }
    sleeping.stop();
    const std::unique_ptr<QMimeData> data(makeDragData(photos));
    QDragEnterEvent enter({50, 800}, Qt::CopyAction, data.get(), Qt::LeftButton, {});
    const double entered = hostSeconds();
    QApplication::sendEvent(list->viewport(), &enter);
    EXPECT_LT(hostSeconds() - entered, 2);
    EXPECT_TRUE(enter.isAccepted());
    sleeping.goOn();
}

TEST_F(Drops, LargeFilesAreNotCopiedUnasked) {
    const QString large = picture("large.png");
    const QList<QUrl> urls{QUrl::fromLocalFile(large)};
    QFile::resize(large, 1'000'000'000);
    EXPECT_FALSE(HYAddMediaLargeFiles::isCopyProblematicForFiles(urls, QUrl::fromLocalFile("/proc")));
    QFile::resize(large, 1'000'000'001);
    EXPECT_TRUE(HYAddMediaLargeFiles::isCopyProblematicForFiles(urls, QUrl::fromLocalFile("/proc")));

    show->fileURL = QUrl::fromLocalFile("/proc");
    int questions = 0;
    Alert::setAnswerer([&](Alert&) { return ++questions, int(Alert::ThirdButton); });
    drop({{{"file", large}}}, nullptr, On); // the question comes behind it
    hearAnswers();
    EXPECT_EQ(questions, 1);
    EXPECT_EQ(outline(), "");

    EXPECT_TRUE(drop({{{"file", picture("x.png")}}}, nullptr, On, Qt::LinkAction));
    const auto dropped = repository->sourcesWithKindOfClass<HYFileReferenceSource>().at(0);
    EXPECT_EQ(dropped->fileReference()->referenceMode(), HYFileReferenceModeAbsolutePath);
    EXPECT_EQ(dropped->creator(), HYSourceOfCreation::User) << "compositions then choose their accounts themselves";
}

// Elsewhere the user holds a key. Wayland's desktops hand on all that comes from their file manager like this.
TEST_F(Drops, FilesThatMayOnlyBeCopiedComeIntoTheShowUnderWayland) {
    const Token session([before = qgetenv("XDG_SESSION_TYPE")] { qputenv("XDG_SESSION_TYPE", before); });
    for (const auto& [kind, mode] :
         {std::pair("wayland", HYFileReferenceModeCopiedIntoDocument), {"x11", HYFileReferenceModeAbsolutePath}}) {
        qputenv("XDG_SESSION_TYPE", kind);
        ASSERT_TRUE(drop({{{"file", picture(QString(kind) + ".png")}}}, nullptr, On, Qt::CopyAction));
        const auto dropped = repository->sourcesWithKindOfClass<HYFileReferenceSource>().last();
        EXPECT_EQ(dropped->fileReference()->referenceMode(), mode) << kind;
    }
}

// ---- The picker

Picker* search(HYSourceRepositoryViewController& panel, const QString& text) {
    panel.perform("showSourceTemplates:", {});
    auto* picker = panel.view()->findChild<Picker*>();
    if (picker) QTest::keyClicks(picker->searchField(), text);
    return picker;
}

TEST_F(Panel, PickerMakesSourcesWithNamesOfTheirOwn) {
    for (int i = 0; i < 2; ++i) {
        Picker* picker = search(*panel, "color");
        ASSERT_TRUE(picker);
        QTest::keyClick(picker->searchField(), Qt::Key_Return);
        EXPECT_FALSE(picker->isVisible());
        EXPECT_EQ(lastStep(), "Create Source");
    }
    EXPECT_EQ(group(0).sources[0]->name(), "Color");
    EXPECT_EQ(group(0).sources[1]->name(), "Color 2");
    EXPECT_EQ(group(0).sources[1]->creator(), HYSourceOfCreation::User);
}

TEST_F(Panel, AWarningIsReadWholeAtEveryWidth) {
    QTest::keyClick(search(*panel, "color")->searchField(), Qt::Key_Return);
    const auto source = group(0).sources[0];
    const auto height = [&] { return list->rectOf(list->rowOf(source)).height(); };
    const int bare = height();
    source->troubles->tell("test", {.text = QString("word ").repeated(40), .kind = Trouble::Kind::Event});
    ASSERT_TRUE(spinUntil([&] { return height() > bare + 60; }));
    const int narrow = height();
    panel->view()->resize(500, 900);
    ASSERT_TRUE(spinUntil([&] { return height() < narrow - 30; }));
    const int wide = height();
    panel->view()->resize(248, 900);
    EXPECT_TRUE(spinUntil([&] { return height() > wide + 30; }));
}

TEST_F(Panel, PickerTellsWhatAGreyTemplateNeeds) {
    Ref<HYSourceTemplate> grey;
    for (const auto& each :
         HYSourceTemplatesRepository::sharedSourceTemplatesRepository().sourceTemplatesArrayController->content())
        if (const auto found = std::static_pointer_cast<HYSourceTemplate>(each); found->name() == "Source Group")
            grey = found;
    ASSERT_TRUE(grey);
    grey->enabled = false;
    const Picker* picker = search(*panel, "source group");
    grey->enabled = true;
    ASSERT_TRUE(picker && !picker->shownItems().isEmpty());
    EXPECT_EQ(picker->shownItems()[0].toolTip, grey->helpText());
}

TEST_F(Panel, PickerLeadsToTheGuide) {
    Picker* picker = search(*panel, "still");
    ASSERT_TRUE(picker);
    picker->onInfo(picker->shownItems()[picker->selectedRow()], picker->rowRect(picker->selectedRow()));
    Button* help = nullptr; // that of the popover; the empty list has another
    for (QWidget* each : QApplication::allWidgets())
        if (each->isVisible() && each->toolTip() == "Open the online help" && !panel->view()->isAncestorOf(each))
            help = qobject_cast<Button*>(each);
    ASSERT_TRUE(help);
    help->click();
    const auto* guide = static_cast<QTextBrowser*>(GuideWindow::shared().window());
    EXPECT_TRUE(guide->source().toString().endsWith("guide.md#films-pictures-and-music"));
    GuideWindow::shared().close();
}

TEST_F(Drops, PickerAsksForFilesAndHowToKeepThem) {
    const auto before = FilePanel::setAnswerer([&](FilePanel& open) {
        open.accessoryView->findChild<PopUpButton*>()->setCurrentIndex(0);
        return QStringList{picture("x.png")};
    });
    QTest::keyClick(search(*panel, "still")->searchField(), Qt::Key_Return);
    hearAnswers();
    FilePanel::setAnswerer(before);
    ASSERT_EQ(outline(), "Media(x)");
    EXPECT_EQ(lastStep(), "Create Media Source");
    EXPECT_EQ(repository->sourcesWithKindOfClass<HYFileReferenceSource>().at(0)->fileReference()->referenceMode(),
              HYFileReferenceModeAbsolutePath);
}

TEST_F(Drops, WhoAsksForMediaHearsWhatWasAdded) {
    QStringList chosen{picture("x.png"), picture("y.png")}, heard;
    const auto before = FilePanel::setAnswerer([&](FilePanel&) { return chosen; });
    const AddedSourcesHandler hear = [&](const auto& added) {
        for (const auto& source : added) heard += source->name();
    };
    panel->perform("addMedia:", {nullptr, QVariant::fromValue(hear)});
    EXPECT_TRUE(heard.isEmpty());
    hearAnswers();
    EXPECT_EQ(heard, (QStringList{"x", "y"}));

    chosen.clear();
    panel->perform("addMedia:", {nullptr, QVariant::fromValue(hear)});
    hearAnswers();
    EXPECT_EQ(heard.size(), 2);
    FilePanel::setAnswerer(before);
}

} // namespace
} // namespace vela::testing
