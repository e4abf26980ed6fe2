#include "app/window/sourcelist/panel/SourceDrops.h"

#include "app/core/layers/LayerPasteboard.h"
#include "app/core/show/Show.h"
#include "app/core/sources/repository/DocumentSources.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/sources/templates/HYSourceTemplatesRepository.h"
#include "app/window/sourcelist/UndoNames.h"
#include "app/window/sourcelist/adding/HYAddMediaLargeFiles.h"
#include "platform/data/UserDefaults.h"
#include "platform/ui/Alert.h"
#include "platform/ui/DragHint.h"

namespace vela {

namespace {

const QString urlType = QStringLiteral("url");
const QString suppressLargeFilesKey = QStringLiteral("HYSourceRepositoryViewControllerSuppressCopyLargeFilesWarning");
const QString referToLargeFilesKey = QStringLiteral("HYSourceRepositoryViewControllerReferToLargeFiles");
const QString noSourceHint =
    QStringLiteral("Films, sound and pictures can be sources. For slides, show them in their own "
                   "program and add Window Capture, or save them as pictures.");
constexpr unsigned copyFiles = 0, referToFiles = 1;

Ref<HYSourceTemplate> draggedTemplate(const QMimeData& data) {
    return HYSourceTemplatesRepository::sharedSourceTemplatesRepository().templateWithPasteboardPropertyList(
        dragValues(data, HYSourceTemplatePasteboardType).value(0));
}

Ref<HYSourceTemplate> websiteTemplate() {
    return HYSourceTemplatesRepository::sharedSourceTemplatesRepository().templateWithTypeIdentifier(
        QStringLiteral("com.nemba.velaCast.sources.webBrowserSource"));
}

QList<QUrl> urlsFromPasteboard(const QMimeData& data, bool isOneEnough = false) {
    return draggedFiles(data, SourceLoader::supportedUTITypes(), isOneEnough);
}

// How to add them without a question; nothing while only the user can tell.
std::optional<unsigned> usualWayToAdd(const QList<QUrl>& urls, const Show& show) {
    if (!HYAddMediaLargeFiles::isCopyProblematicForFiles(urls, HYAddMediaLargeFiles::destinationOfCopies(show)))
        return copyFiles;
    const UserDefaults& defaults = UserDefaults::standard();
    if (!defaults.boolValue(suppressLargeFilesKey)) return {};
    return defaults.boolValue(referToLargeFilesKey) ? referToFiles : copyFiles;
}

void askHowToAdd(QWidget* window, const std::function<void(unsigned mask)>& add) {
    Alert alert("Copy Large Files into Document?",
                "The files that are about to be copied into the document are larger than 1 GB, which reduces free "
                "space on your volume.",
                {"Copy Files", "Use Absolute Reference", "Cancel"});
    alert.showsSuppressionButton = true;
    alert.beginSheet(window, [add](int response, bool isSuppressed) {
        if (response != Alert::FirstButton && response != Alert::SecondButton) return;
        if (isSuppressed) {
            UserDefaults::standard().setValue(suppressLargeFilesKey, true);
            UserDefaults::standard().setValue(referToLargeFilesKey, response == Alert::SecondButton);
        }
        add(response == Alert::FirstButton ? copyFiles : referToFiles);
    });
}

} // namespace

QList<DragItem> SourceDrops::dragItemsFor(const QList<Ref<Object>>& items) {
    QList<DragItem> dragged;
    for (const auto& item : items) {
        if (const auto source = std::dynamic_pointer_cast<HYSource>(item))
            dragged.append({{HYSourcePasteboardType,
                             fromDocument(DocumentSources::pasteboardPropertyListOf(*source), *source->show())}});
        else if (const auto head = std::dynamic_pointer_cast<HYSourceGroupItem>(item))
            dragged.append({{HYSourceGroupPasteboardType, head->identifier}});
    }
    return dragged;
}

QList<HYSourceGroup> SourceDrops::groups() const {
    return show_->sourceRepository->groups.sourceGroups();
}

qsizetype SourceDrops::indexOfGroup(const Ref<Object>& item) const {
    const auto all = groups();
    const auto source = std::dynamic_pointer_cast<HYSource>(item);
    for (qsizetype index = 0; index < all.size(); ++index)
        if (source ? all[index].sources.contains(source) : all[index].groupItem == item) return index;
    return -1;
}

std::optional<HYSourceGroup> SourceDrops::groupAt(const DropPlace& place) const {
    const qsizetype index = indexOfGroup(place.item);
    return index < 0 ? std::nullopt : std::optional(groups().at(index));
}

bool SourceDrops::isFromOtherOutline(const DragInfo& info) const {
    return qobject_cast<OutlineView*>(info.source.data()) && info.source != &outline_;
}

// ---- Before the drop

DragOperation SourceDrops::validateDrop(const DragInfo& info, DropPlace& place) const {
    const QList<DragItem> items = dragItems(*info.data); // read once: there may be thousands
    const auto has = [&](const QString& type) {
        return std::ranges::any_of(items, [&](const DragItem& item) { return item.contains(type); });
    };
    const DragOperation moving = info.operations & DragMove && !isFromOtherOutline(info) ? DragMove : DragGeneric;
    if (has(HYSourceGroupTemplatePasteboardType)) {
        validateGroupDrop(place);
        return DragGeneric;
    }
    if (has(HYSourceGroupPasteboardType)) {
        validateGroupDrop(place);
        return isFromOtherOutline(info) ? DragNone : moving;
    }
    if (!validateSourceDrop(place)) return DragNone;
    if (has(HYSourceTemplatePasteboardType)) return draggedTemplate(*info.data) ? DragGeneric : DragNone;
    if (has(HYSourcePasteboardType)) return moving;
    if (has(urlType)) return websiteTemplate() ? DragCopy : DragNone;
    const bool isRefused = urlsFromPasteboard(*info.data, true).isEmpty();
    showDragHint(*outline_.viewport(), info.place, isRefused && has("file") ? noSourceHint : QString());
    return isRefused ? DragNone : operationForFiles(info.operations);
}

bool SourceDrops::validateSourceDrop(DropPlace& place) const {
    const auto all = groups();
    if (place.item) {
        const auto group = groupAt(place);
        if (group && place.index < 0) // below the source that it is on, or at the top of the group
            place = {group->groupItem,
                     int(group->sources.indexOf(std::dynamic_pointer_cast<HYSource>(place.item)) + 1)};
        return group.has_value();
    }
    if (all.isEmpty()) {
        place = {};
        return true;
    }
    const qsizetype above = place.index < 0 ? all.size() - 1 : std::min<qsizetype>(place.index, all.size()) - 1;
    if (above < 0) return false;
    place = {all[above].groupItem, int(all[above].sources.size())};
    return true;
}

void SourceDrops::validateGroupDrop(DropPlace& place) const {
    if (place.item)
        place = {nullptr, int(indexOfGroup(place.item) + 1)};
    else if (place.index < 0)
        place.index = int(groups().size());
}

// ---- The drop

bool SourceDrops::acceptDrop(const DragInfo& info, const DropPlace& place) const {
    const QMimeData& data = *info.data;
    if (hasDragType(data, HYSourceTemplatePasteboardType)) return acceptSourceTemplateDrop(data, place);
    if (hasDragType(data, HYSourcePasteboardType))
        return isFromOtherOutline(info) ? acceptSourceCopyDrop(data, place) : acceptSourceReorderDrop(data, place);
    if (hasDragType(data, HYSourceGroupTemplatePasteboardType)) {
        show_->sourceRepository->groups.addNewSourceGroupAt(place.index);
        nameUndoAction(*show_, "Create Source Group");
        return true;
    }
    if (hasDragType(data, urlType)) return acceptURLDrop(data, place);
    if (hasDragType(data, HYSourceGroupPasteboardType))
        return !isFromOtherOutline(info) && acceptGroupDrop(data, std::max(place.index, 0));
    return acceptFileDrop(info, place);
}

bool SourceDrops::acceptNewSources(const QList<Ref<HYSource>>& sources, const DropPlace& place) const {
    if (sources.isEmpty()) return true;
    HYSourceRepository& repository = *show_->sourceRepository;
    const auto group = groupAt(place);
    quint64 position = std::max(place.index, 0);
    repository.groups.beginUpdates(); // the panel follows once, however many there are
    for (const auto& source : sources) {
        source->setCreator(HYSourceOfCreation::User);
        if (group)
            repository.groups.insert(source, *group, position++);
        else
            repository.insertSource(source);
    }
    repository.groups.endUpdates();
    nameUndoAction(*show_, "Create Source", sources.size());
    return true;
}

bool SourceDrops::acceptSourceTemplateDrop(const QMimeData& data, const DropPlace& place) const {
    const auto dragged = draggedTemplate(data);
    const auto source = dragged ? dragged->instantiateNewSource(show_) : nullptr;
    return source && acceptNewSources({source}, place);
}

bool SourceDrops::acceptURLDrop(const QMimeData& data, const DropPlace& place) const {
    const auto website = websiteTemplate();
    const auto source = website ? website->instantiateNewSource(show_) : nullptr;
    if (!source) return false;
    source->setValueForKey("websiteURL", dragValues(data, urlType).first().toString());
    return acceptNewSources({source}, place);
}

bool SourceDrops::acceptFileDrop(const DragInfo& info, const DropPlace& place) const {
    const auto urls = urlsFromPasteboard(*info.data);
    if (urls.isEmpty()) return false;
    const auto add = [=, show = show_, outline = QPointer(&outline_)](unsigned mask) {
        if (outline && !show->documentIsClosing())
            SourceDrops(show, *outline)
                .acceptNewSources(show->sourceRepository->loader.createSourcesWithURLs(urls, mask), place);
    };
    if (leavesFilesInPlace(info.operations))
        add(referToFiles);
    else if (const auto way = usualWayToAdd(urls, *show_))
        add(*way);
    else
        askHowToAdd(outline_.window(), add); // the files come from another program, which has the keyboard
    return true;
}

bool SourceDrops::acceptSourceReorderDrop(const QMimeData& data, const DropPlace& place) const {
    QStringList identifiers;
    for (const QVariant& stored : dragValues(data, HYSourcePasteboardType))
        if (const QString identifier = stored.toMap().value(HYSourceIdentifierKey).toString(); !identifier.isEmpty())
            identifiers.append(identifier);
    const auto group = groupAt(place);
    if (identifiers.isEmpty() || !group || !moveSources(identifiers, group, std::max(place.index, 0))) return false;
    nameUndoAction(*show_, "Move Source", identifiers.size());
    return true;
}

bool SourceDrops::acceptSourceCopyDrop(const QMimeData& data, const DropPlace& place) const {
    const DocumentSources sources(*show_);
    const QVariantList dragged = sources.withFilesApart(dragValues(data, HYSourcePasteboardType)).toList();
    const auto isHere = [&](const QVariant& stored) {
        const QVariantMap copy = stored.toMap();
        const auto own = show_->sourceRepository->sourceForIdentifier(copy.value(HYSourceIdentifierKey).toString());
        return own && (own->isApplicationProvided() || own->isEquivalentToDictionaryRepresentation(copy));
    };
    if (std::ranges::all_of(dragged, isHere)) return acceptSourceReorderDrop(data, place);
    QStringList identifiers;
    for (const auto& source : sources.addSourcesFromPropertyList(dragged).sources)
        identifiers.append(source->identifier());
    if (identifiers.isEmpty()) return false;
    if (const auto group = groupAt(place)) moveSources(identifiers, group, std::max(place.index, 0));
    nameUndoAction(*show_, "Create Source", identifiers.size());
    return true;
}

bool SourceDrops::acceptGroupDrop(const QMimeData& data, int index) const {
    const auto before = groups();
    QList<qsizetype> moved;
    for (const QVariant& identifier : dragValues(data, HYSourceGroupPasteboardType)) {
        const auto found = std::ranges::find(before, identifier.toString(),
                                             [](const HYSourceGroup& group) { return group.groupItem->identifier; });
        if (found == before.end()) return false;
        moved.append(found - before.begin());
    }
    SourceGroups& all = show_->sourceRepository->groups;
    all.beginUpdates();
    int next = index;
    for (const qsizetype from : moved) {
        if (from < index) --next;
        all.moveGroup(before[from], next++);
    }
    all.endUpdates();
    nameUndoAction(*show_, "Move Source Group", moved.size());
    return true;
}

bool SourceDrops::moveSources(const QStringList& identifiers, std::optional<HYSourceGroup> target,
                              qsizetype position) const {
    HYSourceRepository& repository = *show_->sourceRepository;
    QList<Ref<HYSource>> sources;
    for (const QString& identifier : identifiers) {
        sources.append(repository.sourceForIdentifier(identifier));
        if (indexOfGroup(sources.last()) < 0) return false;
    }
    repository.groups.beginUpdates();
    if (!target) target = repository.groups.addNewSourceGroupAt(0);
    const auto above = target->sources.mid(0, position);
    for (const auto& source : sources) {
        if (above.contains(source)) --position;
        repository.groups.move(source, *target, quint64(position++));
    }
    repository.groups.endUpdates();
    return true;
}

} // namespace vela
