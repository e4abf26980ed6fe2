#include "platform/object/ListController.h"

#include <gtest/gtest.h>

namespace vela {
namespace {

struct Layer : Object {
    Property<QString> name{this, "name"};
    Property<int> place{this, "place"};
    ListProperty<Ref<Object>> variants{this, "variants"};
    explicit Layer(const QString& title = {}, int order = 0) {
        name.storeSilently(title);
        place.storeSilently(order);
    }
};

struct ListControllerTest : ::testing::Test {
    Ref<ListController> list = make<ListController>();
    Ref<Layer> a = make<Layer>("a", 3), b = make<Layer>("b", 1), c = make<Layer>("c", 2), d = make<Layer>("D", 1);

    QString shown() const {
        QString text;
        for (const auto& object : list->arrangedObjects())
            text += list->selectedObjects().contains(object) ? object->valueForKey("name").toString() + '*'
                                                             : object->valueForKey("name").toString();
        return text;
    }
};

TEST_F(ListControllerTest, KeepsASensibleSelectionThroughEveryChange) {
    list->setContent({a, b, c});
    EXPECT_EQ(shown(), "a*bc");
    list->selectPrevious();
    EXPECT_EQ(shown(), "a*bc");
    list->selectNext();
    EXPECT_EQ(shown(), "ab*c");
    list->insertObject(d, 1);
    EXPECT_EQ(shown(), "aD*bc");
    list->setSelectedObjects({b});
    list->removeObjects({a});
    EXPECT_EQ(shown(), "Db*c");
    list->removeObjects({b});
    EXPECT_EQ(shown(), "Dc*");
    EXPECT_FALSE(list->canSelectNext());
    list->removeObjects({c});
    EXPECT_EQ(shown(), "D*");
    list->selectionIndexes = QList<int>{};
    list->setSelectionIndex(7);
    EXPECT_EQ(shown(), "D*");
    list->insertObjects({a, b}, {0, 2});
    EXPECT_EQ(shown(), "a*Db*");
    EXPECT_EQ(list->selected<Layer>(), b);
    list->removeObjects({a, b});
    EXPECT_EQ(shown(), "D*");
    list->setContent({});
    EXPECT_EQ(list->selectionIndex(), -1);
    EXPECT_EQ(list->selection(), nullptr);
}

TEST_F(ListControllerTest, SortsByAllKeysAndFilters) {
    list->setSortKeys({{"place"}, {"name", false, ListController::isLessIgnoringCase}});
    list->setContent({a, b, c, d});
    EXPECT_EQ(shown(), "D*bca");
    list->setSelectedObjects({c});
    list->setFilter([](const Ref<Object>& object) { return object->valueForKey("place").toInt() > 1; });
    EXPECT_EQ(shown(), "c*a");
    list->insertObject(make<Layer>("hidden", 0));
    EXPECT_EQ(shown(), "c*a");
    list->setFilter([](const Ref<Object>& object) { return object->valueForKey("place").toInt() == 1; });
    EXPECT_EQ(shown(), "D*b");
    a->place = 1;
    list->rearrangeObjects();
    EXPECT_EQ(shown(), "D*ba");
    list->setFilter({});
    EXPECT_EQ(shown(), "hiddenD*bac");
}

TEST_F(ListControllerTest, ObserversFollowTheSelectedObjectAndMeetAFittingWhole) {
    QStringList names;
    auto token = list->observe(list.get(), "selection.name", [&](const Change& change) {
        const QString name = change.value<QString>();
        if (names.isEmpty() || names.last() != name) names << name;
    });
    auto fits = list->observe(list.get(), "arrangedObjects", [&](const Change& change) {
        EXPECT_EQ(change.value<ListController::Objects>(), list->arrangedObjects());
        for (int row : list->selectionIndexes()) EXPECT_LT(row, list->arrangedObjects.size());
        EXPECT_EQ(list->selectionIndexes().isEmpty(), list->arrangedObjects.isEmpty());
    });
    list->setContent({a, b});
    list->selectNext();
    b->name = QString("new");
    list->removeObjects({b});
    list->setContent({});
    EXPECT_EQ(names, (QStringList{"a", "b", "new", "a", ""}));
}

} // namespace
} // namespace vela
