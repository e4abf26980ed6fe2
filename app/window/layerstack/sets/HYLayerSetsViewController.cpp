#include "HYLayerSetsViewController.h"

#include "HYLayerSetEditorViewController.h"
#include "HYLayerSetTableCellView.h"
#include "app/base/uikit/controls/buttons/HYRecallButton.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/base/uikit/controls/tables/HYTableView.h"
#include "app/core/layers/sets/HYLayerSetManager.h"
#include "app/core/show/RemoteAddresses.h"
#include "app/core/show/Show.h"
#include "app/window/layerstack/HYLayerColumnSplitViewController.h"
#include "app/window/layerstack/ListBackground.h"
#include "app/window/layerstack/NameLabel.h"
#include "app/window/layerstack/ViewCommands.h"
#include "platform/object/UndoManager.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/Popover.h"
#include "platform/ui/TextField.h"
#include "platform/ui/WindowController.h"

#include <QApplication>
#include <QMouseEvent>
#include <QVBoxLayout>

namespace vela {

namespace {

using Self = HYLayerSetsViewController;
using Column = HYLayerColumnSplitViewController;

// A header that is also the divider above its pane: a drag asks for another height, and is then no click.
class DividerStrip : public HeaderStrip {
public:
    using HeaderStrip::HeaderStrip;
    std::function<void(int height)> onDrag;

protected:
    void mousePressEvent(QMouseEvent* event) override {
        pressedY_ = event->globalPosition().toPoint().y();
        pressedHeight_ = parentWidget()->height();
        isDragged_ = false;
        HeaderStrip::mousePressEvent(event);
    }
    void mouseMoveEvent(QMouseEvent* event) override {
        const int way = pressedY_ - event->globalPosition().toPoint().y();
        isDragged_ |= std::abs(way) >= QApplication::startDragDistance();
        if (isDragged_ && event->buttons() & Qt::LeftButton) onDrag(pressedHeight_ + way);
    }
    void mouseReleaseEvent(QMouseEvent* event) override {
        if (!isDragged_) HeaderStrip::mouseReleaseEvent(event);
    }

private:
    int pressedY_ = 0, pressedHeight_ = 0;
    bool isDragged_ = false;
};

Self::Set setOf(const Ref<Object>& item) {
    return std::static_pointer_cast<HYLayerSet>(item);
}

} // namespace

void HYLayerSetsViewController::setup() {
    addAction("addLayerSet:", [this](auto&) { addLayerSet(); });
    addAction(
        "removeSelectedLayerSet:",
        [this](auto&) {
            if (tableView) removeLayerSets(tableView->selectedItems());
        },
        [this](auto&) { return tableView && !tableView->selectedItems().isEmpty(); });
}

Ref<HYLayerSetManager> HYLayerSetsViewController::manager() const {
    const auto show = show_.lock();
    return show ? show->layerSetManager : nullptr;
}

QWidget* HYLayerSetsViewController::loadView() {
    auto* header = new DividerStrip("Layer Sets");
    header_ = header;
    const auto column = [this] { return std::dynamic_pointer_cast<Column>(parentController()); };
    header->onDrag = [column](int height) {
        if (column()) column()->setLayerSetsHeight(height);
    };
    QObject::connect(header, &HeaderStrip::clicked, [column] {
        if (column()) column()->toggleLayerSets();
    });
    minusButton_ = header->addButton("Minus", "removeSelectedLayerSet:", "Delete Layer Set");
    minusButton_->setEnabled(false);
    header->addButton("Plus", "addLayerSet:", "Create Layer Set");

    tableView = new HYTableView;
    tableView->setAccessibleName("Layer Sets");
    tableView->setDrawsSelection(false);
    tableView->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Ignored);
    infoTextView_ = addListBackground(*tableView,
                                      "Layer sets allow controlling the live\nstate of multiple layers at once.\n"
                                      "Click the ‘+’ button to capture the current\nlayer stack in a new layer set.",
                                      "HYHTLayerSets");
    if (const auto sets = manager()) {
        layerSets_ = sets->layerSets();
        setsToken_ = observeOnMain(*sets, "layerSets", whileAlive(this, &Self::updateLayerSets));
    }
    tableView->setSource(this);
    infoTextView_->setHidden(!layerSets_.isEmpty());
    QObject::connect(tableView, &OutlineView::selectionChanged, whileAlive(this, &Self::selectionDidChange));
    QObject::connect(tableView, &OutlineView::deletePressed, minusButton_, &Button::click);
    QObject::connect(tableView, &OutlineView::activated, [this](int row) { showSetEditor(layerSets_.value(row)); });

    auto* view = new QWidget;
    auto* rows = new QVBoxLayout(view);
    rows->setContentsMargins(0, 0, 0, 0);
    rows->setSpacing(0);
    rows->addWidget(header);
    rows->addWidget(tableView, 1);
    return view;
}

void HYLayerSetsViewController::setExpanded(bool isExpanded) {
    view();
    header_->setClosed(!isExpanded);
    tableView->setHidden(!isExpanded);
    if (!isExpanded) tableView->selectRows({});
}

// ---- Rows

void HYLayerSetsViewController::updateLayerSets() {
    QSet<QString> known, selected;
    for (const Set& set : layerSets_) known.insert(set->identifier());
    for (const auto& item : tableView->selectedItems()) selected.insert(setOf(item)->identifier());
    layerSets_ = manager() ? manager()->layerSets() : QList<Set>();
    infoTextView_->setHidden(!layerSets_.isEmpty());
    tableView->updateChildren();

    const bool isByHand = !ChangesFromElsewhere::areHere(); // a phone leaves the operator's selection alone
    QList<int> rows;
    int inserted = -1;
    for (int row = 0; row < layerSets_.size(); ++row) {
        if (selected.contains(layerSets_[row]->identifier())) rows.append(row);
        if (!known.remove(layerSets_[row]->identifier()) && isByHand) inserted = row;
    }
    for (const QString& removed : known)
        if (const auto editor = layerSetEditors_.take(removed)) editor->close();
    if (tableView->isHidden()) return;
    tableView->selectRows(inserted < 0 ? rows : QList{inserted});
    if (inserted >= 0) tableView->scrollToRow(inserted, true);
}

void HYLayerSetsViewController::selectionDidChange() {
    const auto selected = tableView->selectedItems();
    minusButton_->setEnabled(!selected.isEmpty());
    for (const Set& set : layerSets_)
        if (auto* cell = cellFor(set)) cell->setSelected(selected.contains(Ref<Object>(set)));
}

QList<Ref<Object>> HYLayerSetsViewController::childrenOf(const Ref<Object>& item) {
    return item ? QList<Ref<Object>>() : QList<Ref<Object>>(layerSets_.begin(), layerSets_.end());
}

int HYLayerSetsViewController::heightOf(const Ref<Object>&) {
    return HYLayerSetTableCellView::rowHeight;
}

HYLayerSetTableCellView* HYLayerSetsViewController::cellFor(const Set& set) const {
    const int row = tableView->rowOf(set);
    return row < 0 ? nullptr : static_cast<HYLayerSetTableCellView*>(tableView->viewAt(row));
}

QWidget* HYLayerSetsViewController::viewFor(const Ref<Object>& item, OutlineView& outline) {
    auto* cell = static_cast<HYLayerSetTableCellView*>(outline.reusableView("set"));
    if (!cell) cell = newCell();
    cell->setLayerSet(setOf(item));
    cell->textField->onRename = [show = show_, set = setOf(item)](const QString& name) {
        if (name.trimmed().isEmpty()) return;
        set->name = name;
        nameUndoStep(show, "Rename Layer Set");
    };
    cell->setSelected(outline.selectedItems().contains(item));
    return cell;
}

HYLayerSetTableCellView* HYLayerSetsViewController::newCell() {
    auto* cell = new HYLayerSetTableCellView;
    OutlineView::setKind(cell, "set");
    cell->textField->onEndByKey = [table = tableView] { table->setFocus(); };
    QObject::connect(cell->settingsButton, &Button::clicked, [this, cell] { showSetEditor(cell->layerSet()); });
    QObject::connect(cell->recallButton, &Button::clicked, [this, cell] {
        cell->layerSet()->recall();
        nameUndoStep(show_, "Recall Layer Set");
    });
    return cell;
}

// ---- Commands

void HYLayerSetsViewController::addLayerSet() {
    const Set set = manager() ? manager()->createLayerSetFromCurrentLayerStack() : nullptr;
    if (!set) return beep();
    const auto column = std::dynamic_pointer_cast<Column>(parentController());
    if (column && tableView->isHidden()) column->toggleLayerSets();
    manager()->appendLayerSet(set);
    nameUndoStep(show_, "Create Layer Set");
    Queue::main().async(whileAlive(this, [set](Self& self) { // when the list has its row
        if (auto* cell = self.cellFor(set)) cell->textField->beginEditing();
    }));
}

void HYLayerSetsViewController::removeLayerSets(const QList<Ref<Object>>& items) {
    if (!manager() || items.isEmpty()) return;
    for (const auto& item : items) manager()->removeLayerSet(setOf(item));
    nameUndoStep(show_, "Delete Layer Set");
}

void HYLayerSetsViewController::duplicateLayerSet(const Set& original) {
    const Set copy = manager() ? manager()->createDuplicateOfLayerSet(*original) : nullptr;
    if (!copy) return;
    const qsizetype row = layerSets_.indexOf(original);
    manager()->insertLayerSet(copy, int(row < 0 ? layerSets_.size() : row + 1));
    nameUndoStep(show_, "Duplicate Layer Set");
}

Ref<Popover> HYLayerSetsViewController::showSetEditor(const Set& set) {
    const auto show = show_.lock();
    if (!show || !set) return nullptr;
    if (const auto open = layerSetEditors_.value(set->identifier()); open && open->isShown()) {
        shakeWindow(open->window(), 0.04, 0.3, 2);
        return open;
    }
    const auto editor = make<HYLayerSetEditorViewController>(show, set);
    const auto popover = make<Popover>(editor, Popover::Behavior::SemiTransient);
    editor->setPopover(popover);
    layerSetEditors_.insert(set->identifier(), popover);
    popover->onClose = whileAlive(this, [identifier = set->identifier()](Self& self) {
        if (const auto own = self.layerSetEditors_.value(identifier); own && !own->isShown())
            self.layerSetEditors_.remove(identifier);
    });
    // At the place of the button: its row may get another view meanwhile.
    const auto* cell = cellFor(set);
    const QRect button =
        cell ? QRect(cell->settingsButton->mapTo(view(), QPoint()), cell->settingsButton->size()) : header_->geometry();
    popover->show(view(), Popover::Edge::Right, button);
    if (auto* name = editor->view()->findChild<TextField*>()) name->selectAll();
    return popover;
}

Menu* HYLayerSetsViewController::contextMenu(OutlineView& outline) {
    const auto show = show_.lock();
    if (!show) return nullptr;
    const auto clicked = outline.clickedItems();
    const Set first = setOf(clicked.value(0));
    Menu* menu = newContextMenu(&outline);
    const auto add = [&](const char* title, auto command) {
        addCommand(*menu, title, whileAlive(this, command), first != nullptr);
    };
    addCommand(*menu, "Create Layer Set", whileAlive(this, &Self::addLayerSet));
    menu->addSeparator();
    add("Edit…", [first](Self& self) { self.showSetEditor(first); });
    add("Rename", [set = layerSets_.value(outline.clickedRow())](Self& self) {
        if (auto* cell = self.cellFor(set)) cell->textField->beginEditing();
    });
    add("Duplicate", [first](Self& self) { self.duplicateLayerSet(first); });
    add("Delete", [clicked](Self& self) { self.removeLayerSets(clicked); });
    menu->addSeparator();
    addCopyCommand(*menu, "Copy API Endpoint",
                   first ? apiEndpointForLayerSet(show->identifier(), first->identifier()) : QString())
        ->setEnabled(first != nullptr);
    return menu;
}

// ---- Dragging

QList<DragItem> HYLayerSetsViewController::dragItemsFor(const QList<Ref<Object>>& items) {
    if (items.isEmpty()) return {};
    return {{{HYLayerSetPasteboardType, setOf(items.first())->identifier()}}};
}

DragOperation HYLayerSetsViewController::validateDrop(const DragInfo& info, DropPlace& place) {
    if (info.source != tableView) return DragNone;
    if (const int row = place.item ? tableView->rowOf(place.item) : -1; row >= 0)
        place = {nullptr, row + (info.place.y() > tableView->rectOf(row).center().y())};
    return DragMove;
}

// By its identifier: remote control may have changed the list since the drag began.
bool HYLayerSetsViewController::acceptDrop(const DragInfo& info, const DropPlace& place) {
    const QString identifier = dragValues(*info.data, HYLayerSetPasteboardType).value(0).toString();
    const int from = manager() ? int(layerSets_.indexOf(manager()->layerSetForIdentifier(identifier))) : -1;
    if (from < 0) return false;
    manager()->moveLayerSet(from, place.index > from ? place.index - 1 : place.index);
    nameUndoStep(show_, "Move Layer Set");
    return true;
}

} // namespace vela
