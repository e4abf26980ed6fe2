#include "app/window/sourcelist/panel/SourceCommands.h"

#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/rendering/templates/HYFilterTemplateMenuFactory.h"
#include "app/core/rendering/templates/HYFilterTemplateRepository.h"
#include "app/core/show/RemoteAddresses.h"
#include "app/core/show/Show.h"
#include "app/core/sources/base/SourceFilters.h"
#include "app/core/sources/kinds/HYFileReferenceSource.h"
#include "app/core/sources/repository/DocumentSources.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/sources/templates/HYSourceTemplatesRepository.h"
#include "app/window/sourcelist/UndoNames.h"
#include "app/window/sourcelist/adding/HYSourceTemplatesViewController.h"
#include "app/window/sourcelist/editors/HYFilteredVideoSourceParametersViewController.h"
#include "app/window/sourcelist/panel/HYSourceRepositoryCellView.h"
#include "app/window/sourcelist/panel/HYSourceRepositoryOutlineView.h"
#include "app/window/sourcelist/panel/HYSourceUsesListViewController.h"
#include "app/window/sourcelist/panel/SourceDrops.h"
#include "app/window/sourcelist/panel/SourceOutline.h"
#include "libs/foundation/Strings.h"
#include "platform/data/Bundle.h"
#include "platform/object/NotificationCenter.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/Menu.h"

namespace vela {

namespace {

void nameFilterAction(const HYSource& source, const QString& key) {
    if (const auto show = source.show()) nameUndoAction(*show, Bundle::main().localizedString(key));
}

} // namespace

SourceCommands::SourceCommands(const Ref<Show>& show, Ref<SourceOutline> outline, QWidget* addSourcesButton)
    : show_(show), outline_(std::move(outline)), addSourcesButton_(addSourcesButton) {}

// Undo and remote control may take away what the open editor shows.
void SourceCommands::setup() {
    const auto closeStaleEditor = [this](Notification& notification) {
        const auto source = filteredSource_.lock();
        if (source && (source->isCleanedUp() || notification.sender == source)) popover_.close();
    };
    for (const QString& name : {HYSourceRepositoryDidRemoveSourceNotification, HYSourceRemovedFilterNotification})
        observers_.push_back(
            NotificationCenter::shared().observe(this, name, nullptr, closeStaleEditor, Queue::main()));
}

template <typename T> QList<Ref<T>> SourceCommands::targets() const {
    QList<Ref<T>> found;
    for (const auto& item : outline_->view->targetItems())
        if (auto match = std::dynamic_pointer_cast<T>(item)) found.append(std::move(match));
    return found;
}

template <typename T> Ref<T> SourceCommands::firstTarget() const {
    return std::dynamic_pointer_cast<T>(outline_->view->targetItems().value(0));
}

QList<SourceCommands::Command> SourceCommands::commands() {
    return sourceCommands() + groupCommands() + addingCommands();
}

QList<SourceCommands::Command> SourceCommands::sourceCommands() {
    const auto isOneSource = [this](MenuItem&) { return targets<HYSource>().size() == 1; };
    const auto canDelete = [this](MenuItem& item) {
        const qsizetype count = targets<HYSource>().size();
        item.setTitle(count < 2 ? QStringLiteral("Delete") : QStringLiteral("Delete %1 Sources").arg(count));
        return count > 0;
    };
    const auto canToggle = [this](MenuItem& item) {
        const qsizetype count = targets<HYSource>().size();
        const auto first = firstTarget<HYSource>();
        const QString verb = first && first->isExpanded() ? "Collapse" : "Expand";
        item.setTitle(count < 2 ? verb : QStringLiteral("%1 %2 Sources").arg(verb).arg(count));
        return count > 0;
    };
    const auto copyEndpoint = [this] {
        if (const auto source = firstTarget<HYSource>())
            copyToClipboard(apiEndpointForSource(show()->identifier(), source->identifier()));
    };
    const auto reveal = [this] {
        if (const QString path = pathToReveal(); path.isEmpty() || !revealFiles({path})) beep();
    };
    const auto showAddFilterMenu = [this] {
        if (auto* cell = qobject_cast<HYSourceRepositoryCellView*>(outline_->revealCell(firstTarget<HYSource>())))
            cellViewAddFilter(*cell);
    };
    return {
        {"contextMenuRemoveSource:", [this] { removeSourcesAndGroups(outline_->view->targetItems()); }, canDelete},
        {"removeSelectedSourceItems:", [this] { removeSourcesAndGroups(outline_->view->selectedItems()); }, canDelete},
        {"contextMenuDuplicateSource:", [this] { duplicateSource(); }, isOneSource},
        {"renameSource:", [this] { startRenaming(firstTarget<HYSource>()); }, isOneSource},
        {"copySourcesAPIEndpointToClipboard:", copyEndpoint, isOneSource},
        {"toggleSourceExpanded:", [this] { toggleSourceExpanded(); }, canToggle},
        {"revealSourceInFinder:", reveal, [this](MenuItem&) { return !pathToReveal().isEmpty(); }},
        {"addFilterToSource:", showAddFilterMenu,
         [this, isOneSource](MenuItem& item) { return isOneSource(item) && targets<HYSource>()[0]->canAddFilter(); }},
    };
}

QList<SourceCommands::Command> SourceCommands::groupCommands() {
    const auto canDelete = [this](MenuItem& item) {
        const qsizetype count = targets<HYSourceGroupItem>().size();
        item.setTitle(count < 2 ? QStringLiteral("Delete Group") : QStringLiteral("Delete %1 Groups").arg(count));
        return count > 0;
    };
    const auto titleNewGroup = [this](MenuItem& item) {
        const qsizetype count = targets<HYSource>().size();
        item.setTitle(
            count == 0
                ? QStringLiteral("New Group")
                : QStringLiteral("New Group with Selection (%1 Source%2)").arg(count).arg(count == 1 ? "" : "s"));
        return true;
    };
    return {
        {"contextMenuRemoveGroup:", [this] { removeSourcesAndGroups(outline_->view->targetItems()); }, canDelete},
        {"renameGroup:", [this] { startRenaming(firstTarget<HYSourceGroupItem>()); },
         [this](MenuItem&) { return targets<HYSourceGroupItem>().size() == 1; }},
        {"newGroup:", [this] { newGroup(); }, titleNewGroup},
    };
}

QList<SourceCommands::Command> SourceCommands::addingCommands() {
    const auto adding = [this](const QString& action, const QString& type) {
        const auto add = [this, type] {
            if (DocumentSources(*show()).addSourceWithTypeIdentifier(type)) nameUndoAction(*show(), "Create Source");
        };
        const auto isKnown = [type](MenuItem&) {
            return bool(
                HYSourceTemplatesRepository::sharedSourceTemplatesRepository().templateWithTypeIdentifier(type));
        };
        return Command{action, add, isKnown};
    };
    return {
        {"showSourceTemplates:", [this] { showSourceTemplates(); }},
        adding("addVideoSource:", "com.nemba.velaCast.sources.deviceVideoSource"),
        adding("addAudioSource:", "com.nemba.velaCast.sources.deviceAudioSource"),
        adding("addScreenCaptureSource:", "com.nemba.velaCast.sources.screenCaptureSource"),
        adding("addWindowCaptureSource:", "com.nemba.velaCast.sources.windowCaptureSource"),
    };
}

// ---- Sources and groups

void SourceCommands::removeSourcesAndGroups(const Items& items) {
    if (items.isEmpty()) return;
    const char* name = outline_->isExpandable(items.first()) ? "Delete Source Group" : "Delete Source";
    const auto remove = [=, weak = Weak<Show>(show()),
                         sources = outline_->sourcesFromItems(items)](const SourceUses::Confirmation& confirm) {
        const auto document = weak.lock();
        if (!document || !document->sourceRepository->uses.tryRemove(sources, confirm)) return;
        SourceGroups& groups = document->sourceRepository->groups;
        for (const HYSourceGroup& group : groups.sourceGroups())
            if (items.contains(group.groupItem)) groups.removeGroup(group);
        nameUndoAction(*document, name, items.size());
    };
    remove([remove](const auto& used) { // the user decides later
        confirmRemovalOfUsedSources(used, [remove] { remove([](const auto&) { return true; }); });
        return false;
    });
}

void SourceCommands::duplicateSource() {
    const auto source = firstTarget<HYSource>();
    if (!source) return;
    QVariantMap copy = source->dictionaryRepresentation();
    copy.insert(HYSourceIdentifierKey, UUIDString());
    copy.insert(HYSourceDuplicatedFromSourceIdentifier, source->identifier());
    if (const auto head = std::dynamic_pointer_cast<HYSourceGroupItem>(outline_->view->parentOf(source)))
        copy.insert(HYSourceCustomGroupIdentifier, head->identifier);
    DocumentSources(*show()).addSourcesFromPropertyList({copy});
    nameUndoAction(*show(), "Duplicate Source");
}

void SourceCommands::newGroup() {
    QStringList identifiers;
    for (const auto& source : targets<HYSource>()) identifiers.append(source->identifier());
    if (!SourceDrops(show(), *outline_->view).moveSources(identifiers, std::nullopt, 0)) return;
    nameUndoAction(*show(), "Create Source Group");
    startRenaming(outline_->groups().first().groupItem);
}

void SourceCommands::startRenaming(const Ref<Object>& item) {
    if (auto* cell = static_cast<SourcePanelCell*>(outline_->revealCell(item))) cell->startRenaming();
}

void SourceCommands::toggleSourceExpanded() {
    if (const auto head = firstTarget<HYSourceGroupItem>()) return outline_->toggleGroupExpanded(head);
    const auto sources = targets<HYSource>();
    const bool expands = !sources.isEmpty() && !sources.first()->isExpanded();
    for (const auto& source : sources) source->isExpanded = expands;
}

QString SourceCommands::pathToReveal() const {
    const auto source = firstTarget<HYFileReferenceSource>();
    const auto file = source && outline_->view->targetItems().size() == 1 ? source->fileReference() : nullptr;
    return file && file->canBeOpened() ? file->fileURL().toLocalFile() : QString();
}

void SourceCommands::showSourceTemplates() {
    if (popover_.close()) return;
    if (!picker_) {
        picker_ = make<HYSourceTemplatesViewController>(show(), outline_->view);
        picker_->closePopover = [weak = weakOf(this)] {
            if (const auto self = weak.lock()) self->popover_.close();
        };
    }
    const int row = outline_->view->menuRow();
    const auto head = std::dynamic_pointer_cast<HYSourceGroupItem>(outline_->view->itemAt(row));
    picker_->groupIdentifierToInsertSource = head ? head->identifier : QString();
    QWidget* cell = outline_->view->viewAt(row);
    popover_.present(picker_, cell ? cell : addSourcesButton_);
}

// ---- Filters

void SourceCommands::cellViewAddFilter(HYSourceRepositoryCellView& cell) {
    QList<Ref<HYFilterTemplate>> templates;
    for (const auto& each :
         HYFilterTemplateRepository::sharedFilterTemplateRepository().templatesController()->arrangedObjects())
        if (auto filterTemplate = std::dynamic_pointer_cast<HYFilterTemplate>(each)) templates.append(filterTemplate);

    const auto source = cell.source();
    const auto menu = HYFilterTemplateMenuFactory::menu(templates, [source](const Ref<HYFilterTemplate>& chosen) {
        if (source->isCleanedUp() || !source->canAddFilter()) return;
        if (source->filterChain().addNewFilterFromTemplate(chosen))
            nameFilterAction(*source, "UndoActionAddSourceFilter");
    });
    source->filtersExpanded = true;
    QWidget* button = cell.filterButtonView();
    menu->popUp(button, QPoint(button->width(), button->height() / 2));
}

void SourceCommands::cellViewConfigureFilter(HYSourceRepositoryCellView& cell, int index, QWidget* anchor) {
    const auto filter = cell.source()->filterChain().filterAtIndex(index);
    if (popover_.close() || !filter) return;
    popover_.present(make<HYFilteredVideoSourceParametersViewController>(cell.source(), filter), anchor,
                     [this] { filteredSource_.reset(); });
    filteredSource_ = cell.source();
}

void SourceCommands::cellViewRemoveFilter(HYSourceRepositoryCellView& cell, int index) {
    const auto source = cell.source();
    if (source->filterChain().removeFilterAtIndex(index)) nameFilterAction(*source, "UndoActionRemoveSourceFilter");
}

void SourceCommands::cellViewMoveFilter(HYSourceRepositoryCellView& cell, int from, int to) {
    if (from == to) return;
    const auto source = cell.source();
    source->filterChain().moveFilterFromIndex(from, to);
    nameFilterAction(*source, "UndoActionReorderSourceFilters");
}

void SourceCommands::cellViewCopyFiltersAPIEndpoint(HYSourceRepositoryCellView& cell, int index) {
    const auto filter = cell.source()->filterChain().filterAtIndex(index);
    if (const auto document = show(); document && filter)
        copyToClipboard(
            apiEndpointForFilter(document->identifier(), cell.source()->identifier(), filter->identifier()));
}

} // namespace vela
