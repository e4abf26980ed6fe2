#include "RepositoryFixture.h"
#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/sources/kinds/HYNoneVideoSource.h"
#include "app/core/sources/repository/SourceMenus.h"
#include "platform/ui/Menu.h"

#include <gmock/gmock.h>

namespace vela::testing {

using ::testing::ElementsAre;
using SourceGroupsTest = RepositoryTest;
using SourceUndoTest = RepositoryTest;
using SourceUsesTest = RepositoryTest;
using SourceMenusTest = RepositoryTest;

TEST_F(SourceGroupsTest, ProvidedGroupsGoByCategoryAndBeforeCustomOnes) {
    const HYSourceGroup own = repository->groups.addNewSourceGroupAt(0);
    add("s", 52), add("o", 60), add("a", 20), add("v"), add("w");
    repository->insertSource(newSource("x"), own.groupItem->identifier);
    repository->insertSource(newSource("y"), "no such group");
    repository->insertSource(find("v"), own.groupItem->identifier);
    EXPECT_EQ(outline(), "Video(v w y) Audio(a) Others(o) Streaming Media(s) New Group(x)");
}

TEST_F(SourceGroupsTest, ABatchKeepsEmptyGroupsUntilItEnds) {
    add("v"), add("a", 20);
    listen({"WillBeginUpdatesNoficiation", "DidEndUpdatesNoficiation", "DidMoveSourceNotification",
            "DidModifySourceGroupsNotification", "SourceMenuesNeedsUpdateNotification"});
    repository->groups.beginUpdates();
    repository->groups.beginUpdates();
    repository->groups.move(find("v"), group(1), SourceGroups::endPosition);
    repository->groups.endUpdates();
    repository->groups.removeGroup(group(1));
    EXPECT_EQ(outline(), "Video() Audio(a v)");
    repository->groups.endUpdates();
    EXPECT_EQ(outline(), "Audio(a v)");
    EXPECT_THAT(heard, ElementsAre("WillBeginUpdatesNoficiation", "DidMoveSourceNotification",
                                   "SourceMenuesNeedsUpdateNotification", "DidModifySourceGroupsNotification",
                                   "SourceMenuesNeedsUpdateNotification", "DidEndUpdatesNoficiation"));
}

TEST_F(SourceGroupsTest, DamagedStructuresLoseNoSource) {
    const auto groupOf = [](const QVariantMap& type, const QVariantList& sources, const QString& identifier = "g") {
        return QVariantMap{
            {"groupItem", QVariantMap{{"type", type}, {"identifier", identifier}, {"isExpanded", false}}},
            {"sources", sources}};
    };
    const QVariantMap mine{{"custom", "Mine"}};
    const std::pair<QVariant, const char*> cases[] = {
        {{}, "Video(a b)"},
        {QVariantList{groupOf(mine, {"b", "gone", "a"})}, "Mine(b a)"},
        {QVariantList{groupOf({{"provided", "text"}, {"custom", "Mine"}}, {"a"})}, "Video(b) Mine(a)"},
        {QVariantList{groupOf({{"provided", 99}, {"custom", "Mine"}}, {"a"})}, "Video(b) (Unknown)(a)"},
        {QVariantList{groupOf(mine, {"a", "a"}), groupOf(mine, {"a", "b"}, "h")}, "Mine(a) Mine(b)"},
        {QVariantList{groupOf(mine, {"b"}), groupOf(mine, {"a"})}, "Video(a b)"},
        {QVariantList{groupOf(mine, {"b"}), groupOf({}, {"a"}, "h")}, "Video(a b)"},
        {QVariantList{groupOf(mine, {3})}, "Video(a b)"},
    };
    for (const auto& [structure, expected] : cases) {
        open();
        read({{"sources", QVariantList{stored("a"), stored("b"), stored("h", {{"hideFromSourceRepository", true}})}},
              {"sourceGroups", structure}});
        EXPECT_EQ(outline(), expected);
    }
}

TEST_F(SourceUndoTest, EveryChangeGoesBackAndForthToTheSameDocument) {
    const auto batch = [this](auto change) {
        return [this, change] {
            repository->groups.beginUpdates();
            change();
            repository->groups.endUpdates();
        };
    };
    const std::pair<std::function<void()>, const char*> cases[] = {
        {[&] { repository->insertSource(newSource("n", 40)); }, "Video(a b c) Audio(m) Desktop Capture(n)"},
        {[&] { repository->removeSource(find("b")); }, "Video(a c) Audio(m)"},
        {[&] { repository->removeSource(find("m")); }, "Video(a b c)"},
        {batch([&] {
             for (auto name : {"b", "m", "a", "c"}) repository->removeSource(find(name));
         }),
         ""},
        {[&] { repository->groups.move(find("a"), group(0), 2); }, "Video(b c a) Audio(m)"},
        {[&] { repository->groups.move(find("m"), group(0), 1); }, "Video(a m b c)"},
        {batch([&] { repository->groups.move(find("m"), repository->groups.addNewSourceGroupAt(0), 9); }),
         "New Group(m) Video(a b c)"},
        {[&] { repository->groups.moveGroup(group(0), 1); }, "Audio(m) Video(a b c)"},
        {[&] { group(0).groupItem->setName("Cameras"); }, "Cameras(a b c) Audio(m)"},
        {[&] { find("a")->setName("z"); }, "Video(z b c) Audio(m)"},
        {[&] { find("c")->setName("z"); }, "Video(a b z) Audio(m)"},
        {[&] { find("a")->setValueForKey("level", 3); }, "Video(a b c) Audio(m)"},
        {[&] { addMask(*find("a")); }, "Video(a b c) Audio(m)"},
        {[&] { find("b")->filterChain().removeFilterAtIndex(0); }, "Video(a b c) Audio(m)"},
        {[&] { find("b")->filterChain().moveFilterFromIndex(0, 1); }, "Video(a b c) Audio(m)"},
        {[&] {
             DocumentSources(*show).addSourcesFromPropertyList({stored("a", {{"level", 1}})});
         },
         "Video(a b c a 2) Audio(m)"},
    };
    // The order of the list itself is not the user's.
    const auto state = [this] {
        QVariantMap document = saved();
        for (const QVariant& source : document.take("sources").toList())
            document.insert(source.toMap()["identifier"].toString(), source);
        return document;
    };
    for (const auto& [change, expected] : cases) {
        SCOPED_TRACE(&change - &cases[0].first);
        open();
        add("a"), add("b"), add("c"), add("m", 20);
        find("c")->setName({});
        find("c")->nameFallback = QString("c");
        addMask(*find("b"))->setSource(find("a"), "mask");
        addMask(*find("b"));
        undo->removeAllActions();

        const QVariantMap before = state();
        step(change);
        const QVariantMap after = state();
        EXPECT_EQ(outline(), expected);
        EXPECT_FALSE(before == after);
        for (int round = 0; round < 2; ++round) {
            undo->undo();
            EXPECT_TRUE(state() == before) << outline();
            EXPECT_FALSE(undo->canUndo());
            undo->redo();
            EXPECT_TRUE(state() == after) << outline();
        }
    }
}

// Behind a key that is left out for a frame the green would be seen.
TEST_F(SourceUndoTest, AFilterThatMovesBackIsThereAllTheTime) {
    const auto source = add("a");
    for (int i = 0; i < 3; ++i) addMask(*source);
    const auto order = source->filters();
    for (const auto& [from, to] : {std::pair(0, 2), std::pair(2, 0), std::pair(1, 2)}) {
        step([&, from = from, to = to] { source->filterChain().moveFilterFromIndex(from, to); });
        EXPECT_NE(source->filters(), order);
        qsizetype fewest = 3;
        const Token watching = source->observe(
            "filters", New, [&](const Change&) { fewest = std::min(fewest, source->filterChain().chain().size()); });
        undo->undo();
        EXPECT_EQ(source->filters(), order) << from << ' ' << to;
        EXPECT_EQ(fewest, 3);
    }
}

TEST_F(SourceUndoTest, EarlierStepsFindTheSourceThatWasMadeAnew) {
    const auto first = add("a");
    step([&] { first->setName("b"); });
    EXPECT_EQ(undo->undoActionName(), "b Name");
    step([&] { repository->removeSource(first); });
    EXPECT_EQ(first->cleanups, 1);
    undo->undo();
    undo->undo();
    EXPECT_NE(find("a"), first);
    EXPECT_EQ(outline(), "Video(a)");
}

TEST_F(SourceUndoTest, NothingIsRegisteredForWhatTheUserDidNotDo) {
    read({{"sources", QVariantList{stored("a"), stored("hidden", {{"hideFromSourceRepository", true}})}}});
    find("hidden")->setName("other");
    find("a")->nameFallback = QString("from a device");
    find("a")->setValueForKey("level", 0);
    {
        SourceUndoDisabled undoDisabled(*find("a"));
        find("a")->setValueForKey("level", 1);
    }
    const auto removed = repository->removeObjectFromSourcesAtIndex(0);
    removed->setName("gone");
    EXPECT_FALSE(undo->canUndo());
}

namespace {
struct Holder : HYHasSourceUses {
    Holder(QString name, Ref<HYSource> used) : name(std::move(name)), used(std::move(used)) {}
    QList<HYSourceUse> uses(const Ref<HYSource>& source) const override {
        if (source != used) return {};
        return {{{name}, {}, [this] { used = nullptr; }}};
    }
    QString name;
    mutable Ref<HYSource> used;
};
} // namespace

TEST_F(SourceUsesTest, RemovalAsksFirstAndLeavesNothingPointingAtTheSource) {
    const Ref<HYSource> used = add("used"), unused = add("unused"), owner = add("owner");
    const auto mask = addMask(*owner);
    mask->setSource(used, "mask");
    addMask(*unused)->setSource(unused, "mask");
    const auto output = std::make_shared<Holder>("output", used), layer = std::make_shared<Holder>("layer", used);
    repository->uses.addHolder(output, SourceUses::Holder::Outputs);
    repository->uses.addHolder(layer);
    undo->removeAllActions();

    EXPECT_FALSE(repository->uses.tryRemove({used, unused}, [&](const auto& listed) {
        EXPECT_EQ(listed.size(), 1);
        for (const HYSourceUse& use : listed[0].uses) heard.push_back(use.title().toStdString());
        return false;
    }));
    EXPECT_THAT(heard, ElementsAre("layer", ::testing::StartsWith("owner (Mask → "), "output"));
    EXPECT_FALSE(undo->canUndo());
    EXPECT_EQ(layer->used, used);

    step([&] { EXPECT_TRUE(repository->uses.tryRemove({used, unused}, [](const auto&) { return true; })); });
    EXPECT_EQ(outline(), "Video(owner)");
    EXPECT_FALSE(layer->used || output->used);
    EXPECT_EQ(mask->sourceForInputKey("mask"), HYNoneVideoSource::sharedNoneSource());

    undo->undo();
    EXPECT_EQ(outline(), "Video(used unused owner)");
    EXPECT_EQ(mask->sourceForInputKey("mask"), find("used"));
    EXPECT_TRUE(repository->uses.tryRemove({find("owner")}, [](const auto&) { return false; }));
}

TEST_F(SourceMenusTest, ListsSectionsThatHaveSomethingToOffer) {
    add("a"), add("m", 20);
    add("guest")->isParticipant = true;
    DocumentSources(*show).placeholderSourceForLetter("A")->setName("Second");
    DocumentSources(*show).placeholderSourceForLetter("B")->setName("First");
    const std::pair<SourceMenuOptions, const char*> cases[] = {
        {{.selectedSource = find("m")}, "[Video] a - [Audio] m*"},
        {{.filter = [](const HYSource& source) { return source.name() == "m"; }}, "[Audio] m"},
        {{.includePlaceholders = true, .includeZoomSources = true},
         "[Video] a guest - [Audio] m - [Placeholders] First Second"},
    };
    for (const auto& [options, expected] : cases) {
        const auto menu = sourcesMenu(*repository, options);
        menu->update();
        QStringList shown;
        for (const QAction* item : menu->actions())
            shown.append(item->isSeparator()  ? "-"
                         : !item->isEnabled() ? '[' + item->text() + ']'
                                              : item->text() + (item->isChecked() ? "*" : ""));
        EXPECT_EQ(shown.join(' ').toStdString(), expected);
    }
    EXPECT_EQ(sourcesMenu(*repository)->items()[1]->representedObject, toVariant(find("a")));
    EXPECT_EQ(sourcesMenu(*repository, {.useIdentifiers = true})->items()[1]->representedObject, "a");
    EXPECT_TRUE(sourceComesBefore(*newSource("10"), *newSource("9")));
    EXPECT_TRUE(sourceComesBefore(*newSource("Z"), *newSource("a")));
}

} // namespace vela::testing
