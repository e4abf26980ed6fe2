#include "app/window/sourcelist/panel/SourceOutline.h"

#include "app/base/shell/help/HYHelpButton.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/core/show/Show.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/window/sourcelist/UndoNames.h"
#include "app/window/sourcelist/panel/HYSourceRepositoryCellView.h"
#include "app/window/sourcelist/panel/HYSourceRepositoryHeaderCellView.h"
#include "app/window/sourcelist/panel/HYSourceRepositoryOutlineView.h"
#include "app/window/sourcelist/panel/SourceDrops.h"
#include "platform/object/NotificationCenter.h"
#include "platform/object/UndoManager.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Actions.h"
#include "platform/ui/Menu.h"
#include "platform/ui/Views.h"

#include <QScopedValueRollback>

namespace vela {

namespace {

Ref<HYSource> asSource(const Ref<Object>& item) {
    return std::dynamic_pointer_cast<HYSource>(item);
}

template <typename Cell> Cell* reusedCell(OutlineView& outline) {
    const QString kind = QString::fromLatin1(Cell::staticMetaObject.className());
    if (QWidget* spare = outline.reusableView(kind)) return static_cast<Cell*>(spare);
    auto* cell = new Cell(outline.viewport());
    OutlineView::setKind(cell, kind);
    return cell;
}

} // namespace

SourceOutline::SourceOutline(const Ref<Show>& show, HYSourceRepositoryOutlineView* view) : view(view), show_(show) {}

void SourceOutline::start() {
    const auto onMain = [](std::function<void()> call) { dispatch_async_to_main_if_needed(std::move(call)); };
    for (const QString& name :
         {HYSourceRepositoryDidAddSourceNotification, HYSourceRepositoryDidRemoveSourceNotification,
          HYSourceRepositoryDidMoveSourceNotification, HYSourceRepositoryDidModifySourceGroupsNotification,
          HYSourceRepositoryWillBeginUpdatesNoficiation, HYSourceRepositoryDidEndUpdatesNoficiation})
        observers_.push_back(NotificationCenter::shared().observe(
            this, name, show_.lock()->sourceRepository.get(),
            [this](Notification& notification) { reactToSourceRepositoryChange(notification); }, onMain));

    const auto follow = [this](auto signal, std::function<void(SourceOutline&)> react) {
        QObject::connect(view.data(), signal, view.data(), [weak = weakOf(this), react] {
            if (const auto self = weak.lock()) react(*self);
        });
    };
    follow(&OutlineView::selectionChanged, &SourceOutline::selectionDidChange);
    follow(&OutlineView::expansionChanged, &SourceOutline::expansionDidChange);
    follow(&HYSourceRepositoryOutlineView::dragEnded, [](SourceOutline& self) { self.visualizeDropTarget(nullptr); });

    infoTextView_ = emptyListNote(
        "Click the '+' button in the title bar of this column to add a video, audio, text, or data source.",
        HYHelpButton::createWithHelpTopic("HYHTSourceRepository"));
    auto* above = new QVBoxLayout(view->viewport());
    above->setContentsMargins(0, 0, 0, 0);
    above->addWidget(infoTextView_);
    above->addStretch();
    view->setSource(this);
    showChanges();
    view->reloadData(); // what is there at first does not glide
}

void SourceOutline::cleanup() {
    observers_.clear();
    if (view) view->setSource(nullptr);
    for (const auto& [source, entry] : std::exchange(listed_, {}))
        if (const auto settings = entry.settings.value_or(nullptr)) settings->cleanUp();
}

QList<HYSourceGroup> SourceOutline::groups() const {
    const auto show = show_.lock();
    return show ? show->sourceRepository->groups.sourceGroups() : QList<HYSourceGroup>();
}

QList<Ref<HYSource>> SourceOutline::sourcesFromItems(const QList<Ref<Object>>& items) const {
    QList<Ref<HYSource>> sources;
    const auto all = groups();
    for (const auto& item : items) {
        if (const auto source = asSource(item)) sources.append(source);
        for (const HYSourceGroup& group : all)
            if (group.groupItem == item) sources += group.sources;
    }
    return sources;
}

void SourceOutline::toggleGroupExpanded(const Ref<Object>& groupItem) {
    view->expand(groupItem, !view->isExpanded(groupItem));
}

QWidget* SourceOutline::revealCell(const Ref<Object>& item) {
    if (!view->isVisible()) Actions::send("openSources:", {view.data()});
    const int row = view->rowOf(item);
    view->scrollToRow(row);
    return view->viewAt(row);
}

// ---- Following the repository

void SourceOutline::reactToSourceRepositoryChange(const Notification& notification) {
    const QString& name = notification.name;
    if (name == HYSourceRepositoryWillBeginUpdatesNoficiation || name == HYSourceRepositoryDidEndUpdatesNoficiation) {
        isInBatch_ = name == HYSourceRepositoryWillBeginUpdatesNoficiation;
    } else {
        const QString identifier =
            notification.userInfo.value(HYSourceRepositoryNotificationSourceIdentifierKey).toString();
        hasChanges_ = true;
        hasRemovals_ |= name == HYSourceRepositoryDidRemoveSourceNotification;
        if (!identifier.isEmpty()) sourceToReveal_ = identifier;
        const bool isByHand = !ChangesFromElsewhere::areHere(); // a phone leaves the operator's selection alone
        if (name == HYSourceRepositoryDidAddSourceNotification && isByHand) sourceToSelect_ = identifier;
    }
    if (hasChanges_ && !isInBatch_) showChanges();
}

void SourceOutline::showChanges() {
    const auto show = show_.lock();
    if (!show) return;
    hasChanges_ = false;
    const auto selected = show->sourceRepository->sourceForIdentifier(std::exchange(sourceToSelect_, {}));
    const auto revealed = show->sourceRepository->sourceForIdentifier(std::exchange(sourceToReveal_, {}));
    {
        QScopedValueRollback showing(isShowingChanges_, true);
        view->updateChildren();
        for (const HYSourceGroup& group : groups()) {
            if (revealed && group.sources.contains(revealed)) group.groupItem->isExpanded = true;
            view->expand(group.groupItem, group.groupItem->isExpanded());
        }
    }
    if (std::exchange(hasRemovals_, false)) forgetRemovedSources();
    if (const int row = view->rowOf(selected); row >= 0) { // hidden ones have none
        view->selectRows({row});
        view->scrollToRow(row);
    }
    updateInfoTextView();
}

// The repository is asked, not the source: that is cleaned up only after its removal has been announced.
void SourceOutline::forgetRemovedSources() {
    const auto repository = show_.lock()->sourceRepository;
    std::erase_if(listed_, [&](const auto& pair) {
        const Listed& entry = pair.second;
        if (repository->sourceForIdentifier(entry.source->identifier()) == entry.source) return false;
        if (const auto settings = entry.settings.value_or(nullptr)) settings->cleanUp();
        return true;
    });
}

void SourceOutline::updateInfoTextView() {
    infoTextView_->setVisible(view->rowCount() == 0);
}

// Sources and groups are never selected together: the sources stay.
void SourceOutline::selectionDidChange() {
    const QList<int> selected = view->selectedRows();
    QList<int> sourceRows = selected;
    sourceRows.removeIf([this](int row) { return !asSource(view->itemAt(row)); });
    if (!sourceRows.isEmpty() && sourceRows != selected) return view->selectRows(sourceRows);

    for (int row = 0; row < view->rowCount(); ++row)
        if (auto* cell = static_cast<SourcePanelCell*>(view->viewAt(row))) cell->setIsSelected(selected.contains(row));
}

void SourceOutline::expansionDidChange() {
    if (isShowingChanges_) return;
    for (const HYSourceGroup& group : groups())
        if (const bool isOpen = view->isExpanded(group.groupItem); isOpen != group.groupItem->isExpanded())
            group.groupItem->isExpanded = isOpen;
}

// ---- Rows

QList<Ref<Object>> SourceOutline::childrenOf(const Ref<Object>& item) {
    QList<Ref<Object>> children;
    for (const HYSourceGroup& group : groups()) {
        if (!item) children.append(group.groupItem);
        if (item == group.groupItem) return {group.sources.begin(), group.sources.end()};
    }
    return children;
}

bool SourceOutline::isExpandable(const Ref<Object>& item) {
    return dynamic_cast<const HYSourceGroupItem*>(item.get());
}

QWidget* SourceOutline::viewFor(const Ref<Object>& item, OutlineView& outline) {
    const bool isSelected = outline.selectedItems().contains(item);
    const auto source = asSource(item);
    if (!source) {
        auto* header = reusedCell<HYSourceRepositoryHeaderCellView>(outline);
        header->setSourceGroupItem(std::static_pointer_cast<HYSourceGroupItem>(item));
        header->setIsSelected(isSelected);
        header->toggleExpanded = [weak = weakOf(this), item] {
            if (const auto self = weak.lock()) self->toggleGroupExpanded(item);
        };
        header->didRename = [weak = show_] {
            if (const auto show = weak.lock()) nameUndoAction(*show, "Rename Source Group");
        };
        return header;
    }
    auto* cell = reusedCell<HYSourceRepositoryCellView>(outline);
    cell->delegate = cellDelegate;
    cell->setSource(source);
    cell->setSettingsView(shownSettings(source));
    cell->setIsSelected(isSelected);
    Queue::main().async([weak = weakOf(this), source] { // settings that are out of sight don't tell of their height
        if (const auto self = weak.lock()) self->updateCell(source);
    });
    return cell;
}

int SourceOutline::heightOf(const Ref<Object>& item) {
    const auto source = asSource(item);
    if (!source) return HYSourceRepositoryHeaderCellView::rowHeight;
    return HYSourceRepositoryCellView::rowHeight(*source, shownSettings(source), view->viewport()->width());
}

SourceOutline::Listed& SourceOutline::listed(const Ref<HYSource>& source) {
    const auto [place, isNew] = listed_.try_emplace(source.get(), Listed{source});
    if (isNew)
        for (const char* key : {"isExpanded", "filters", "filtersExpanded"})
            place->second.observers.push_back(source->observe(this, key, New, [this, source](const Change&) {
                dispatch_async_to_main_if_needed([self = refOf(this), source] { self->updateCell(source); });
            }));
    return place->second;
}

QWidget* SourceOutline::shownSettings(const Ref<HYSource>& source) {
    Listed& entry = listed(source);
    if (!source->isExpanded() || source->hideFromSourceRepository()) return nullptr;
    if (!entry.settings) {
        entry.settings = std::dynamic_pointer_cast<HYSourceSettingsViewController>(vela::viewFor(source));
        if (*entry.settings) (*entry.settings)->delegate = refOf(this);
    }
    return *entry.settings ? (*entry.settings)->view() : nullptr;
}

void SourceOutline::updateCell(const Ref<HYSource>& source) {
    const int row = view ? view->rowOf(source) : -1;
    if (row < 0) return;
    if (auto* cell = qobject_cast<HYSourceRepositoryCellView*>(view->viewAt(row)))
        cell->setSettingsView(shownSettings(source));
    if (heightOf(source) != view->rectOf(row).height()) view->heightChanged(source);
}

void SourceOutline::initialInspectorHeightDidChange(HYSourceSettingsViewController& controller) {
    updateCell(controller.source());
}

Menu* SourceOutline::contextMenu(OutlineView&) {
    return menu;
}

// ---- Drag and drop

QList<DragItem> SourceOutline::dragItemsFor(const QList<Ref<Object>>& items) {
    return SourceDrops::dragItemsFor(items);
}

DragOperation SourceOutline::validateDrop(const DragInfo& info, DropPlace& place) {
    const auto show = show_.lock();
    const DragOperation operation = show ? SourceDrops(show, *view).validateDrop(info, place) : DragNone;
    visualizeDropTarget(operation == DragNone ? nullptr : place.item);
    return operation;
}

bool SourceOutline::acceptDrop(const DragInfo& info, const DropPlace& place) {
    const auto show = show_.lock();
    return show && SourceDrops(show, *view).acceptDrop(info, place);
}

void SourceOutline::visualizeDropTarget(const Ref<Object>& groupItem) {
    for (const HYSourceGroup& group : groups())
        if (auto* header = qobject_cast<HYSourceRepositoryHeaderCellView*>(view->viewAt(view->rowOf(group.groupItem))))
            header->setIsDropTarget(group.groupItem == groupItem);
}

} // namespace vela
