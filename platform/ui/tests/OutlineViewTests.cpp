#include "platform/object/Property.h"
#include "platform/testing/Testing.h"
#include "platform/ui/KeyboardFrame.h"
#include "platform/ui/OutlineView.h"

#include <QLabel>
#include <QLineEdit>
#include <QScrollBar>
#include <QTest>
#include <gtest/gtest.h>

namespace vela {
namespace {

struct Entry : Object {
    explicit Entry(const QString& name) : name(this, "name", name) {}
    Property<QString> name;
    QList<Ref<Object>> children;
};

struct Source : OutlineSource {
    QList<Ref<Object>> top;
    int built = 0;
    Ref<Entry> add(const QString& name, int at = -1) {
        auto entry = make<Entry>(name);
        top.insert(at < 0 ? top.size() : at, entry);
        return entry;
    }
    QList<Ref<Object>> childrenOf(const Ref<Object>& item) override {
        return item ? std::static_pointer_cast<Entry>(item)->children : top;
    }
    bool isExpandable(const Ref<Object>& item) override { return !childrenOf(item).isEmpty(); }
    QWidget* viewFor(const Ref<Object>& item, OutlineView& outline) override {
        auto* label = qobject_cast<QLabel*>(outline.reusableView("label"));
        if (!label) {
            label = new QLabel;
            OutlineView::setKind(label, "label");
            ++built;
        }
        label->setText(std::static_pointer_cast<Entry>(item)->name);
        return label;
    }
    QList<DragItem> dragItemsFor(const QList<Ref<Object>>& items) override {
        QList<DragItem> result;
        for (auto& item : items) result.append({{"com.nemba.entry", std::static_pointer_cast<Entry>(item)->name()}});
        return result;
    }
    DragOperation validateDrop(const DragInfo& info, DropPlace& place) override {
        if (place.index < 0) place = {nullptr, 0}; // never onto a row
        return hasDragType(*info.data, "com.nemba.entry") ? DragMove : DragNone;
    }
    bool acceptDrop(const DragInfo& info, const DropPlace& place) override {
        dropped = dragValues(*info.data, "com.nemba.entry");
        index = place.index;
        return true;
    }
    QVariantList dropped;
    int index = -1;
};

TEST(OutlineView, BuildsOnlyTheRowsInSight) {
    Source source;
    for (int i = 0; i < 10000; ++i) source.add(QString::number(i));
    OutlineView view;
    view.resize(300, 240);
    view.setSource(&source);
    view.show();
    for (int row = 0; row < 10000; row += 7) view.scrollToRow(row);
    EXPECT_LE(source.built, 30);
    EXPECT_EQ(static_cast<QLabel*>(view.viewAt(9996))->text(), "9996");
}

TEST(OutlineView, ScrollsToTheTopOfARowThatIsTallerThanTheView) {
    struct : Source {
        int heightOf(const Ref<Object>&) override { return 400; }
    } source;
    for (const char* name : {"a", "b", "c"}) source.add(name);
    OutlineView view;
    view.resize(300, 240);
    view.setSource(&source);
    view.show();
    view.scrollToRow(1);
    EXPECT_EQ(view.verticalScrollBar()->value(), 400);
    view.scrollToRow(0);
    EXPECT_EQ(view.verticalScrollBar()->value(), 0);
}

TEST(OutlineView, KeepsTheSelectionWhileRowsComeGoAndMove) {
    Source source;
    auto a = source.add("a"), b = source.add("b"), c = source.add("c");
    a->children = {make<Entry>("a1"), make<Entry>("a2")};
    OutlineView view;
    view.resize(300, 240);
    view.setSource(&source);
    view.show();
    QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, view.rectOf(1).center());
    QTest::mouseClick(view.viewport(), Qt::LeftButton, Qt::ControlModifier, view.rectOf(2).center());
    EXPECT_EQ(view.selectedItems(), (QList<Ref<Object>>{b, c}));
    QWidget* row = view.viewAt(1);

    view.expand(a);
    source.top.move(2, 0);
    source.add("new", 0);
    view.updateChildren(); // new c a a1 a2 b
    EXPECT_EQ(view.selectedRows(), (QList<int>{1, 5}));
    EXPECT_EQ(view.viewAt(5), row); // moved, not built again
    ASSERT_TRUE(testing::spinUntil([&] { return row->y() == 5 * 24; }));
    source.top.removeOne(c);
    view.updateChildren();
    EXPECT_EQ(view.selectedItems(), (QList<Ref<Object>>{b}));
    QTest::keyClick(&view, Qt::Key_Up);
    EXPECT_EQ(view.selectedRows(), (QList<int>{3}));
    EXPECT_EQ(view.levelOf(3), 1);
    EXPECT_EQ(view.accessibleDescription(), "a2") << "screen readers tell it";
}

// A phone may add and remove sources while the operator's menu is open.
TEST(OutlineView, AContextMenuAndAnAnchorStayWithTheirRow) {
    Source source;
    for (const char* name : {"a", "b", "c", "d", "e"}) source.add(name);
    const auto b = source.top[1], c = source.top[2];
    OutlineView view;
    view.resize(300, 240);
    view.setSource(&source);
    view.show();
    QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, view.rectOf(1).center());
    QTest::mouseClick(view.viewport(), Qt::RightButton, {}, view.rectOf(2).center());
    source.add("new", 0);
    view.updateChildren();
    EXPECT_EQ(view.clickedItems(), QList<Ref<Object>>{c});
    view.reloadData();
    EXPECT_EQ(view.clickedRow(), 3);
    source.top.removeOne(c);
    view.updateChildren(); // new a b d e
    EXPECT_TRUE(view.clickedItems().isEmpty());
    QTest::mouseClick(view.viewport(), Qt::LeftButton, Qt::ShiftModifier, view.rectOf(3).center());
    EXPECT_EQ(view.selectedItems(), (QList<Ref<Object>>{b, source.top[3]}));
}

TEST(OutlineView, TakesADropOfSeveralItemsBetweenRows) {
    Source source;
    for (auto name : {"a", "b", "c"}) source.add(name);
    OutlineView view;
    view.resize(300, 240);
    view.setSource(&source);
    view.show();
    std::unique_ptr<QMimeData> data(makeDragData(source.dragItemsFor({source.top[2], source.top[0]})));
    const QPoint gap(50, 2 * 24 - 1);
    QDragEnterEvent enter(gap, Qt::MoveAction, data.get(), Qt::LeftButton, {});
    QCoreApplication::sendEvent(view.viewport(), &enter);
    QDragMoveEvent over(gap, Qt::MoveAction, data.get(), Qt::LeftButton, {});
    QCoreApplication::sendEvent(view.viewport(), &over);
    EXPECT_TRUE(over.isAccepted());
    QDropEvent drop(gap, Qt::CopyAction | Qt::MoveAction, data.get(), Qt::LeftButton, {});
    QCoreApplication::sendEvent(view.viewport(), &drop);
    EXPECT_EQ(drop.dropAction(), Qt::MoveAction); // by which the source knows what became of its items
    EXPECT_EQ(source.dropped, (QVariantList{"c", "a"}));
    EXPECT_EQ(source.index, 2);
}

TEST(OutlineView, ScrollsWhileSomethingIsHeldAtItsEdge) {
    Source source;
    for (int i = 0; i < 20; ++i) source.add(QString::number(i));
    OutlineView view;
    view.resize(300, 240);
    view.setSource(&source);
    view.show();
    std::unique_ptr<QMimeData> data(makeDragData(source.dragItemsFor({source.top[0]})));
    QDragEnterEvent enter({50, 120}, Qt::MoveAction, data.get(), Qt::LeftButton, {});
    QCoreApplication::sendEvent(view.viewport(), &enter);
    auto hold = [&](int y) {
        QDragMoveEvent over({50, y}, Qt::MoveAction, data.get(), Qt::LeftButton, {});
        QCoreApplication::sendEvent(view.viewport(), &over);
    };
    QScrollBar* bar = view.verticalScrollBar();
    hold(235);
    EXPECT_TRUE(testing::spinUntil([&] { return bar->value() == bar->maximum(); }));
    hold(5);
    EXPECT_TRUE(testing::spinUntil([&] { return bar->value() == 0; }));
}

TEST(OutlineView, HasTheKeyboardAfterARowThatHadIt) {
    Source source;
    for (const char* name : {"a", "b"}) source.add(name);
    QWidget window;
    new QLineEdit(&window);
    auto* view = new OutlineView(&window);
    view->resize(300, 240);
    view->setSource(&source);
    window.show();
    ASSERT_TRUE(view->viewAt(1));
    view->viewAt(1)->setFocus();
    source.top.removeLast();
    view->updateChildren();
    EXPECT_EQ(window.focusWidget(), view);
}

TEST(OutlineView, HasAFrameAfterTabHasBroughtTheKeyboard) {
    OutlineView view;
    view.resize(300, 240);
    view.show();
    const auto* frame = view.findChild<KeyboardFrame*>();
    ASSERT_TRUE(frame);
    EXPECT_EQ(frame->size(), view.size());
    view.setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn); // and would hide its right side
    EXPECT_EQ(frame->geometry(), view.viewport()->geometry());
    for (const auto& [reason, isFramed] : {std::pair(Qt::TabFocusReason, true),
                                           {Qt::MouseFocusReason, false},
                                           {Qt::OtherFocusReason, false},
                                           {Qt::BacktabFocusReason, true},
                                           {Qt::MenuBarFocusReason, true}}) {
        QFocusEvent comes(QEvent::FocusIn, reason), goes(QEvent::FocusOut, reason);
        QCoreApplication::sendEvent(&view, &comes);
        EXPECT_EQ(frame->isVisible(), isFramed) << int(reason);
        QCoreApplication::sendEvent(&view, &goes);
        EXPECT_FALSE(frame->isVisible()) << int(reason);
    }
}

TEST(OutlineView, KeepsItsPlaceWhenSomethingOfNoUseComesOverItsEdge) {
    Source source;
    for (int i = 0; i < 20; ++i) source.add(QString::number(i));
    OutlineView view;
    view.resize(300, 240);
    view.setSource(&source);
    view.show();
    const std::unique_ptr<QMimeData> data(makeDragData({{{"text", "Names"}}}));
    QDragEnterEvent enter({50, 235}, Qt::MoveAction, data.get(), Qt::LeftButton, {});
    QCoreApplication::sendEvent(view.viewport(), &enter);
    EXPECT_FALSE(enter.isAccepted());
    EXPECT_FALSE(testing::spinUntil([&] { return view.verticalScrollBar()->value() > 0; }, 200));
}

} // namespace
} // namespace vela
